#include "Quarm/Follower.h"

#include <algorithm>

namespace Quarm {

namespace {
// Special values in version_: `other` after the file was replaced, `unreadable` for a block that could not be read. No
// block in a file has these versions.
constexpr std::uint64_t other = 0, unreadable = 1;
constexpr std::uint64_t none = ~std::uint64_t();  // a number that BlockFile::writes() never returns

// Adds the keys of all rows that differ between a and b, or exist in only one of them.
void addDifferences(Bytes a, Bytes b, Follower::Keys& changed) {
  Rows left(a), right(b);
  while (!left.empty() || !right.empty()) {
    auto const one = left.empty() ? Rows::Row() : left.first();
    auto const another = right.empty() ? Rows::Row() : right.first();
    bool const same = one.key == another.key;
    bool const first = right.empty() || (!left.empty() && !same && Place(one.key) < Place(another.key));
    if (same || first) left.pop();
    if (same || !first) right.pop();
    if (same && one.row == another.row) continue;
    auto const key = first ? one.key : another.key;
    changed.emplace(hashOf(key), key);
  }
}
void addAll(Bytes block, Follower::Keys& changed) { addDifferences(block, {}, changed); }

Bytes blockOf(BlockFile const& rows, std::uint32_t bucket) {
  Bytes block;
  return rows.load(bucket, block) == Found::yes ? block : Bytes();
}
}  // namespace

Follower::Follower(BlockFile const* file) {
  if (!file) return;
  version_.resize(file->buckets());
  stamp_.resize(file->buckets() / BlockFile::bucketsInStamp);
  // All of these are read before the rows, so that the next comparison finds what was written in between.
  writes_ = file->writes();
  for (std::uint32_t i = 0; i < stamp_.size(); ++i) stamp_[i] = file->stamp(i * BlockFile::bucketsInStamp);
  for (std::uint32_t i = 0; i < version_.size(); ++i) version_[i] = file->version(i);
  known_ = file->copied();
}

void Follower::moveTo(BlockFile const* file) {
  // While there was no file, or a damaged one, this process could read fewer rows than the copy contains. So all rows
  // of the copy count as changed. They also do if the new file has fewer buckets, because such a file began empty.
  bool const damaged = std::find(version_.begin(), version_.end(), unreadable) != version_.end();
  bool const less = std::exchange(hidden_, false) || !file || damaged;
  if (known_ && (less || file->buckets() < known_->buckets())) gone_.push_back(std::move(known_));
  auto const buckets = file ? file->buckets() : 0;
  version_.assign(buckets, other);
  stamp_.assign(buckets / BlockFile::bucketsInStamp, 0);
  at_ = 0;
  writes_ = none;
  if (known_ && known_->buckets() < buckets) {
    known_ = known_->moveTo(buckets);
    if (!known_) throw std::bad_alloc();
  }
  if (file && !known_) known_ = BlockFile::local(buckets);
}

void Follower::seen(BlockFile const& file, std::uint32_t bucket, Found found, Bytes block, Keys& changed) {
  if (found == Found::unreadable) {
    if (!file.lost()) version_[bucket] = unreadable;
    return;
  }
  if (file.loaded() == version_[bucket]) return;
  auto const old = blockOf(*known_, bucket);
  if (std::exchange(version_[bucket], file.loaded()) == unreadable) addAll(old, changed);
  if (old == block) return;
  addDifferences(old, block, changed);
  if (!known_->store(bucket, block, 0)) throw std::bad_alloc();
}

bool Follower::compare(BlockFile const* file, Keys& changed, std::size_t most) {
  auto const writes = file ? file->writes() : 0;
  if (!compareGone(changed, most)) return false;
  auto blocks = BlockFile::bucketsInStamp * most;
  for (auto left = stamp_.size(); left > 0; --left, at_ = (at_ + 1) % stamp_.size()) {
    auto bucket = static_cast<std::uint32_t>(at_ * BlockFile::bucketsInStamp);
    auto const stamp = file->stamp(bucket);
    if (stamp == stamp_[at_] && stamp % 2 != 0) continue;
    if (changed.size() >= most || blocks == 0) return false;
    for (auto const end = bucket + BlockFile::bucketsInStamp; bucket < end; ++bucket) {
      if (file->version(bucket) == version_[bucket]) continue;
      Bytes block;
      auto const found = file->load(bucket, block);
      if (file->lost()) return false;
      seen(*file, bucket, found, found == Found::yes ? block : Bytes(), changed);
      if (found == Found::yes && blocks > 0) --blocks;
    }
    stamp_[at_] = stamp;
  }
  writes_ = writes;
  return true;
}

bool Follower::upToDate(BlockFile const* file) const {
  if (!file) return gone_.empty();
  return writes_ % 2 == 0 && writes_ == file->writes();
}

bool Follower::compareGone(Keys& changed, std::size_t most) {
  for (; !gone_.empty(); gone_.pop_front(), goneAt_ = 0) {
    for (; goneAt_ < gone_.front()->buckets(); ++goneAt_) {
      if (changed.size() >= most) return false;
      addAll(blockOf(*gone_.front(), goneAt_), changed);
    }
  }
  return true;
}

}  // namespace Quarm
