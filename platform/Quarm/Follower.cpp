#include "Quarm/Follower.h"

namespace Quarm {

namespace {
constexpr std::uint64_t unsure = 0;  // differs from every row, and from none

// Calls use(a's row, b's row) for each key; the row is empty where there is none.
template <class Use> void merge(Bytes a, Bytes b, Use use) {
  Rows left(a), right(b);
  while (!left.empty() || !right.empty()) {
    auto const one = left.empty() ? Rows::Row() : left.first();
    auto const other = right.empty() ? Rows::Row() : right.first();
    bool const same = one.key == other.key;
    bool const first = right.empty() || (!left.empty() && !same && Place(one.key) < Place(other.key));
    if (same || first) left.pop();
    if (same || !first) right.pop();
    use(same || first ? one : Rows::Row(), same || !first ? other : Rows::Row());
  }
}

void note(String& rows, String& row, Bytes key, std::uint64_t hash) {
  row = key;
  row.append(reinterpret_cast<char const*>(&hash), sizeof hash);
  Rows::add(rows, key, row);
}
}  // namespace

Follower::Follower(BlockFile const* file) : known_(1) {
  moveTo(file);
  if (!file) return;
  for (std::size_t i = 0; i < known_.size(); ++i) {
    compare(*file, static_cast<std::uint32_t>(i * BlockFile::bucketsInStamp), known_[i], nullptr);
  }
}

void Follower::moveTo(BlockFile const* file) {
  if (!file && none_) return;
  none_ = !file;
  auto const old = std::exchange(known_, std::vector<Known>(file ? file->buckets() / BlockFile::bucketsInStamp : 1));
  at_ = 0;
  for (auto const& known : old) {
    for (Rows rows(known.rows); !rows.empty(); rows.pop()) {
      auto const [key, row] = rows.first();
      auto& to = known_[file ? file->bucketOf(hashOf(key)) / BlockFile::bucketsInStamp : 0].rows;
      file ? Rows::add(to, key, row) : note(to, row_, key, unsure);
    }
  }
}

void Follower::seen(BlockFile const& file, std::uint32_t bucket, Bytes block) {
  auto& known = known_[bucket / BlockFile::bucketsInStamp];
  auto const stamp = file.stamp(bucket);
  if (stamp == known.stamp && stamp % 2 != 0) return;
  now_.clear();
  merge(known.rows, block, [&](Rows::Row const& old, Rows::Row const& now) {
    auto const key = old.key.empty() ? now.key : old.key;
    if (file.bucketOf(hashOf(key)) == bucket) {
      note(now_, row_, key, unsure);
    } else {
      Rows::add(now_, key, old.row);
    }
  });
  if (now_ != known.rows) known.rows = now_;
}

bool Follower::compare(BlockFile const* file, std::vector<String>& changed, std::size_t most) {
  if (!file) {
    for (Rows rows(known_[0].rows); !rows.empty(); rows.pop()) changed.emplace_back(rows.first().key);
    known_[0] = {};
    return true;
  }
  for (auto left = known_.size(); left > 0; --left, at_ = (at_ + 1) % known_.size()) {
    if (changed.size() >= most) return false;
    auto const bucket = static_cast<std::uint32_t>(at_ * BlockFile::bucketsInStamp);
    auto const stamp = file->stamp(bucket);
    if (stamp != known_[at_].stamp || stamp % 2 == 0) compare(*file, bucket, known_[at_], &changed);
  }
  return true;
}

void Follower::compare(BlockFile const& file, std::uint32_t bucket, Known& known, std::vector<String>* changed) {
  known.stamp = file.stamp(bucket);  // before the rows: what comes meanwhile is compared next time
  now_.clear();
  for (auto const end = bucket + BlockFile::bucketsInStamp; bucket < end; ++bucket) {
    Bytes block;
    auto const found = file.load(bucket, block);
    if (found == Found::yes) {
      for (Rows rows(block); !rows.empty(); rows.pop()) {
        note(now_, row_, rows.first().key, hashOf(rows.first().row) | 1);
      }
    } else if (found == Found::unreadable) {  // told again when the writer has repaired it
      for (Rows rows(known.rows); !rows.empty(); rows.pop()) {
        if (file.bucketOf(hashOf(rows.first().key)) == bucket) note(now_, row_, rows.first().key, unsure);
      }
    }
  }
  if (changed) {
    merge(known.rows, now_, [&](Rows::Row const& old, Rows::Row const& now) {
      if (old.row != now.row) changed->emplace_back(old.key.empty() ? now.key : old.key);
    });
  }
  if (known.rows != now_) known.rows = String(now_);
}

}  // namespace Quarm
