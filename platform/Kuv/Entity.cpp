/*
 * Keeps entities in a tree of owners: an entity has a chain of members, and a member may hold
 * child entities, which point back to it through home_ and entry_. Collections store their entries
 * in a red-black tree, where cursors keep a removed entry alive while it is in use. Changes follow
 * one order: the old child leaves its place, a state machine in it ends, watchers are told, and
 * only then does a new child enter. Watchers and cleanup code may change or delete almost anything
 * meanwhile, so methods hold the owner and look again after such calls. Trees and JSON are read
 * and merged by walking the same members.
 */
#include "Kuv/Entity.h"

#include <algorithm>
#include <boost/intrusive/rbtree_algorithms.hpp>

#include "Brisktrace/Trace.h"

namespace Kuv {

namespace Impl {

namespace {
// Lets Boost's tree algorithms work on the links inside an Entry. The parent of the root is the
// header, so an entry in a tree has a parent, and a null parent marks one that was taken out.
struct EntryTraits {
  using node = Entry;
  using node_ptr = Entry*;
  using const_node_ptr = Entry const*;
  using color = bool;
  static node_ptr get_parent(const_node_ptr entry) { return entry->parent; }
  static void set_parent(node_ptr entry, node_ptr parent) { entry->parent = parent; }
  static node_ptr get_left(const_node_ptr entry) { return entry->left; }
  static void set_left(node_ptr entry, node_ptr left) { entry->left = left; }
  static node_ptr get_right(const_node_ptr entry) { return entry->right; }
  static void set_right(node_ptr entry, node_ptr right) { entry->right = right; }
  static color get_color(const_node_ptr entry) { return entry->red; }
  static void set_color(node_ptr entry, color red) { entry->red = red; }
  static color black() { return false; }
  static color red() { return true; }
};
using Tree = boost::intrusive::rbtree_algorithms<EntryTraits>;
}  // namespace

Entries::Entries(EntryType const& type) : type(type) { Tree::init_header(&header_); }

Entries::~Entries() { clear(); }

Entry* Entries::find(void const* key) const {
  for (auto* entry = header_.parent; entry;) {
    int const order = type.compare(key, entry);
    if (order == 0) return entry;
    entry = order < 0 ? entry->left : entry->right;
  }
  return nullptr;
}

// Finds the first entry whose key isn't less than this one, while after() wants a greater key.
// With keys 2, 5 and 9, notBefore(5) gives 5 and after(5) gives 9.
Entry* Entries::notBefore(void const* key) const {
  Entry* found = nullptr;
  for (auto* entry = header_.parent; entry;) {
    bool const onward = type.compare(key, entry) > 0;
    if (!onward) found = entry;
    entry = onward ? entry->right : entry->left;
  }
  return found;
}

Entry* Entries::after(void const* key) const {
  Entry* found = nullptr;
  for (auto* entry = header_.parent; entry;) {
    bool const onward = type.compare(key, entry) >= 0;
    if (!onward) found = entry;
    entry = onward ? entry->right : entry->left;
  }
  return found;
}

// In an empty tree the left link of the header points to the header itself, which is no entry, so
// the size is checked first.
Entry* Entries::first() const { return size ? header_.left : nullptr; }

Entry* Entries::next(Entry const* entry) const {
  // The links of a removed entry are stale, but its key still tells the place. If 2 was removed
  // from 1, 2, 3 while in use, the next one is 3.
  if (!entry->parent) return after(type.key(entry));
  auto* const next = Tree::next_node(const_cast<Entry*>(entry));
  return next == &header_ ? nullptr : next;
}

// The key must not be present yet, since this isn't checked here. The loop ends at the future
// parent, with left telling the side; in an empty tree that is the header.
void Entries::insert(Entry* entry) {
  auto const* const key = type.key(entry);
  Entry* parent = &header_;
  bool left = true;
  for (auto* at = header_.parent; at; at = left ? at->left : at->right) {
    parent = at;
    left = type.compare(key, at) < 0;
  }
  Tree::insert_commit_data place;
  place.link_left = left;
  place.node = parent;
  Tree::insert_unique_commit(&header_, entry, place);
  ++size;
  ++version;
}

// The new entry takes over the old one's links without any comparison, so its key must have the
// same place in the order. An old entry in use is destroyed later, by release().
void Entries::replace(Entry* old, Entry* entry) {
  Tree::replace_node(old, &header_, entry);
  old->parent = nullptr;
  ++version;
  if (!old->users) type.destroy(old);
}

void Entries::remove(Entry* entry) {
  Tree::erase(&header_, entry);
  entry->parent = nullptr;
  --size;
  ++version;
  if (!entry->users) type.destroy(entry);
}

void Entries::clear() {
  // One by one, because destroying an entry may end objects that still use this collection.
  while (auto* const entry = first()) remove(entry);
}

// Destroys an entry when its last user is gone, but only if it has left the tree. Otherwise the
// tree still owns it.
void Entries::release(Entry const* entry) const {
  if (--entry->users == 0 && !entry->parent) type.destroy(const_cast<Entry*>(entry));
}

namespace {
// These variables hand values to constructors that take no arguments: Declared sets the first two
// for the next Member, and Birth the others for the next Entity.
Entity* declaredOwner = nullptr;
char const* declaredName = "";
Member* birthHome = nullptr;
Entry const* birthEntry = nullptr;
}  // namespace

Birth::Birth(Member* home, Entry const* entry) {
  birthHome = home;
  birthEntry = entry;
}
// Normally the new entity has taken the home already. This clears it if none was constructed, so
// that an unrelated entity doesn't get it later.
Birth::~Birth() { birthHome = nullptr; }

namespace {
Ptr<Entity> createChild(ChildWanted const& wanted, Member* home, Entry const* entry = nullptr) {
  Ptr<Entity> child;
  holding(home->owner(), [&] {
    // Thanks to this, the child knows its parent and path already in its constructor. A given
    // entry is just a temporary place with the key, until adopt() sets the real one.
    Birth const birth(home, entry);
    child = wanted.make(wanted.inputs);
  });
  return child;
}
}  // namespace

// A state machine ends while its home is still set, so its cleanup can use the parent and path.
// Other entities just lose their owner and live on if someone holds them.
void detach(Entity& child) {
  Ptr<Entity> const hold(&child);
  if (child.machine_) holding(child.parent(), [&] { child.end(); });
  child.home_ = nullptr;
  child.entry_ = nullptr;
}

// For children of a member that is being destroyed. Because ended_ is set directly, a later end()
// returns at once and no cleanup runs.
void orphan(Entity& child) {
  if (auto* const owner = child.parent()) owner->ended_ = true;  // partly destroyed: its handlers must not run any more
  child.ended_ = true;
  child.home_ = nullptr;
  child.entry_ = nullptr;
}

bool isOver(Entity const& owner) { return owner.ended_; }

// A machine ends as a whole, including those inside it. Any other entity stays as it is, and the
// search goes on in its members.
void endMachines(Entity& child) {
  Ptr<Entity> const hold(&child);
  if (child.machine_) return child.end();
  child.endMachinesInside();
}

void requireNoOwner(Entity const& child, Member const* home) {
  // A child from createChild() has this home from birth, but its entry isn't in the tree yet, or
  // it has none. It counts as new, not as owned.
  bool const isNew = child.home_ == home && !(child.entry_ && child.entry_->parent);
  REQUIRE(!child.home_ || isNew, "{} has an owner already", child.path());
}

void adopt(Entity& child, Member* home, Entry const* entry) {
  requireNoOwner(child, home);
  child.home_ = home;
  child.entry_ = entry;
}

void refuseNull(char const* collection) {
  throw std::invalid_argument(String(collection) + ": an entry must not be null");
}

Kuv::Tree childTree(Entity const* child) { return child ? child->tree() : Kuv::Tree(); }

// Returns a child only if one was made, and the caller must then put it. It is filled before that,
// so a failed merge adds no child and watchers see a complete one.
Ptr<Entity> childTreeIs(Entity* child, Kuv::Tree const& change, Maker make) {
  if (!child && !make) refuse(change);
  Ptr<Entity> const made = child ? nullptr : make();
  (child ? child : made.get())->treeIs(change);
  return made;
}

Declared::Declared(Entity* owner, char const* name) {
  declaredOwner = owner;
  declaredName = name;
}

}  // namespace Impl

namespace {
// Runs one step of a merge. If the step throws, adds its place to the message.
template <class F> void at(String const& name, F merge) try { merge(); } catch (std::invalid_argument const& failure) {
  // Each level puts its name in front while the exception passes. "/x: no such name" thrown in
  // child "g" of member "group" becomes "/g/x: ..." and then "/group/g/x: no such name".
  throw std::invalid_argument("/" + name + failure.what());
}
}  // namespace

// Taking the home resets it, so entities created by this one's members don't get it too. Birth
// leaves its entry behind, which means nothing without a home.
Entity::Entity() : home_(std::exchange(Impl::birthHome, nullptr)), entry_(Impl::birthEntry) {
  if (!home_) entry_ = nullptr;
}

Entity::~Entity() = default;

Entity* Entity::parent() const { return home_ ? home_->owner() : nullptr; }

String Entity::name() const {
  if (!home_) return {};
  return entry_ ? home_->keyText(entry_) : home_->name();
}

// Builds the path from the root down. The root itself is "/", and the test for it avoids a double
// slash: a child "g" in its member "group" has "/group/g".
String Entity::path() const {
  if (!home_) return "/";
  auto const above = parent()->path();
  auto const place = (above == "/" ? above : above + "/") + home_->name();
  return entry_ ? place + "/" + name() : place;
}

template <class F> void Entity::eachMemberBackwards(F use) {
  for (auto* member = lastMember_; member; member = member->before_) use(*member);
}

Tree Entity::tree() const {
  Tree all(Tree::Kind::parts);
  // The chain runs from the last member to the first, so the parts are reversed afterwards to get
  // the declared order.
  for (auto* member = lastMember_; member; member = member->before_)
    all.parts.emplace_back(member->name_, member->tree());
  std::reverse(all.parts.begin(), all.parts.end());
  return all;
}

// Merges: members that aren't named stay as they are. Parts are applied one by one, so those
// before a failing part remain changed.
void Entity::treeIs(Tree const& change) {
  if (change.kind != Tree::Kind::parts) Impl::refuse(change);
  Ptr<Entity> const hold(this);  // a watcher may delete this entity meanwhile
  for (auto const& [name, part] : change.parts) {
    auto* const wanted = member(name);
    if (!wanted) throw std::invalid_argument("/" + name + ": no such name");
    at(name, [&] { wanted->treeIs(part); });
  }
}

Member* Entity::member(std::string_view name) const {
  auto* member = lastMember_;
  while (member && member->name_ != name) member = member->before_;
  return member;
}

String Entity::json() const { return tree().json(); }

void Entity::jsonIs(std::string_view change) { treeIs(Tree::fromText(change)); }

// Called when the last Ptr is released, or when the owner of a state machine removes it or ends. From now on, changes
// are ignored. The entity cleans up while its owner is still complete, then the state machines inside it end.
void Entity::end() {
  // Set before the cleanup runs, so that a second call, even from within the cleanup, does
  // nothing.
  if (std::exchange(ended_, true)) return;
  try {
    handleDestruction();
  } catch (std::exception const& failure) {
    TRACE(0, "{}: cleanup failed: {}", path(), failure.what());
  }
  endMachinesInside();
}

void Entity::endMachinesInside() {
  eachMemberBackwards([](Member& member) { member.endMachines(); });
}

void Entity::childrenDelAll() {
  eachMemberBackwards([](Member& member) { member.release(); });
}

// Machines must end before the children are released, since their cleanup may still need them.
// Both happen before any destructor runs.
void Entity::lastUserGone() {
  end();
  childrenDelAll();
}

// A member that isn't declared by a macro has no owner. std::exchange resets the declared owner, so that such a member
// doesn't get the previous member's.
Member::Member() : Member(std::exchange(Impl::declaredOwner, nullptr), std::exchange(Impl::declaredName, "")) {}

// Puts the member at the head of its owner's chain, after before_ has taken the previous head.
Member::Member(Entity* owner, char const* name)
    : owner_(owner), before_(owner ? owner->lastMember_ : nullptr), name_(name) {
  if (owner) owner->lastMember_ = this;
}

Collection::Collection(Impl::EntryType const& type) : entries_(Pelmo::make<Impl::Entries>(type)) {}
Collection::Collection(Entity* owner, char const* name, Impl::EntryType const& type)
    : Member(owner, name), entries_(Pelmo::make<Impl::Entries>(type)) {}

// Children may outlive the collection if others hold them. They are all cut off before the entries
// go, so that none keeps a pointer to it.
Collection::~Collection() {
  if (entries_->type.child) {
    for (auto* entry = entries_->first(); entry; entry = entries_->next(entry))
      Impl::orphan(*entries_->type.child(entry));
  }
  entries_->clear();
}

// Without an old entry this inserts, otherwise it replaces. Watchers get pointers to the key and
// the old value, which lie in the two held entries.
void Collection::place(Impl::Entry* entry, Impl::Entry* old) {
  auto const& type = entries_->type;
  Impl::Cursor const holdNew(entries_, entry), holdOld(entries_, old);  // a watcher may remove the new entry again
  old ? entries_->replace(old, entry) : entries_->insert(entry);
  void const* const what[] = {type.key(entry), type.value ? type.value(old) : nullptr};
  fire(what);
}

// The entry leaves the tree first, so cleanup code and watchers find the key gone. The returned
// cursor keeps the entry alive for the caller, and is empty if the key was missing.
Impl::Cursor Collection::remove(void const* key) {
  auto const& type = entries_->type;
  auto* const entry = entries_->find(key);
  Impl::Cursor removed(entries_, entry);
  if (!entry) return removed;
  Ptr<Entity> const holdOwner(type.child ? owner() : nullptr);
  entries_->remove(entry);
  if (type.child) Impl::detach(*type.child(entry));
  void const* const what[] = {type.key(entry), type.value ? type.value(entry) : nullptr};
  fire(what);
  return removed;
}

Ptr<Entity> Collection::childIs(Impl::Entry const& place, Impl::ChildWanted const& wanted) {
  auto const& type = entries_->type;
  auto const* const key = type.key(&place);
  Ptr<Entity> const holdOwner(owner());
  if (auto const* const there = entries_->find(key)) {
    if (Ptr<Entity> const child = type.child(there); wanted.keep(*child)) return child;
  }
  // The old child goes before the new one is created, so two machines for one key never run side
  // by side here.
  remove(key);
  auto const child = Impl::createChild(wanted, this, &place);
  childPut(key, child);
  return child;
}

// Null removes the entry, and putting the same child again tells nobody. A child with another
// owner is refused before anything changes.
void Collection::childPut(void const* key, Ptr<Entity> child) {
  if (!child) return void(remove(key));
  auto const& type = entries_->type;
  auto const* const there = entries_->find(key);
  if (there && type.child(there) == child.get()) return;
  Impl::requireNoOwner(*child, this);
  Ptr<Entity> const holdOwner(owner());
  auto* const entry = type.entryFor(key, *child);
  // The entry isn't in the tree yet, so this hold also disposes of it on an early return. The loop
  // below repeats because a watcher of the removal may put another child under the key.
  Impl::Cursor const hold(entries_, entry);
  while (entries_->find(type.key(entry))) remove(type.key(entry));
  // The removals may have ended the owner. Then the child must not enter it any more.
  if (Impl::isOver(*owner())) return Impl::detach(*child);
  Impl::adopt(*child, this, entry);
  place(entry);
}

void Collection::childPartIs(Impl::Entry const& place, Tree const& part, Impl::Maker make) {
  auto const& type = entries_->type;
  auto const* const key = type.key(&place);
  if (part.kind == Tree::Kind::nothing) return void(remove(key));
  auto const* const there = entries_->find(key);
  if (auto const made = Impl::childTreeIs(there ? type.child(there) : nullptr, part, make)) childPut(key, made);
}

void Collection::delAll() {
  // The cursor holds the current entry, so the key passed to remove() stays valid during the
  // removal.
  for (Impl::Cursor each(entries_, entries_->first()); each.at(); each.step()) remove(entries_->type.key(each.at()));
}

Tree Collection::tree() const {
  auto const& type = entries_->type;
  Tree all(type.value ? Tree::Kind::parts : Tree::Kind::list);
  for (auto* entry = entries_->first(); entry; entry = entries_->next(entry)) {
    if (!type.value) {
      all.list.push_back(Impl::treeOf(type.key(entry), *type.keyType));
    } else {
      all.parts.emplace_back(keyText(entry),
                             type.child ? type.child(entry)->tree() : Impl::treeOf(type.value(entry), *type.valueType));
    }
  }
  return all;
}

// Named parts are merged, but a list replaces the whole set. With {1, 2, 3} and the list [2, 4], 1
// and 3 are removed, 2 stays without an event and 4 is added.
void Collection::treeIs(Tree const& change) {
  auto const& type = entries_->type;
  if (change.kind != (type.value ? Tree::Kind::parts : Tree::Kind::list)) Impl::refuse(change);
  for (auto const& [name, part] : change.parts) at(name, [&, &name = name, &part = part] { partIs(name, part); });
  if (type.value) return;

  // All items are read into a separate tree first, so an unreadable one throws before the set
  // changes. Duplicates are dropped here.
  auto const whole = Pelmo::make<Impl::Entries>(type);
  for (auto const& item : change.list) {
    auto* const entry = entryOf(item);
    whole->find(type.key(entry)) ? type.destroy(entry) : whole->insert(entry);
  }
  for (Impl::Cursor each(entries_, entries_->first()); each.at(); each.step()) {
    if (!whole->find(type.key(each.at()))) remove(type.key(each.at()));
  }
  while (auto* const entry = whole->first()) {
    // Keeps the entry alive between the two trees. If the set has its key already, the entry isn't
    // placed and goes with this hold.
    Impl::Cursor const hold(whole, entry);
    whole->remove(entry);
    if (!entries_->find(type.key(entry))) place(entry);
  }
}

void Collection::partIs(String const&, Tree const& part) { Impl::refuse(part); }
Impl::Entry* Collection::entryOf(Tree const& member) const { Impl::refuse(member); }

String Collection::keyText(Impl::Entry const* entry) const {
  return Impl::textOf(entries_->type.key(entry), *entries_->type.keyType);
}

void Collection::endMachines() {
  auto const& type = entries_->type;
  if (!type.child) return;
  for (Impl::Cursor each(entries_, entries_->first()); each.at(); each.step())
    Impl::endMachines(*type.child(each.at()));
}

// Unlike remove(), this tells no watchers. It starts from the first entry each time, because
// detaching a child may change the collection.
void Collection::release() {
  if (!entries_->type.child) return;
  while (auto* const entry = entries_->first()) {
    Impl::Cursor const hold(entries_, entry);
    entries_->remove(entry);
    Impl::detach(*entries_->type.child(entry));
  }
}

ChildBase::~ChildBase() {
  if (child_) Impl::orphan(*child_);
}

Ptr<Entity> ChildBase::childIs(Impl::ChildWanted const& wanted) {
  Ptr<Entity> const holdOwner(owner());
  if (auto const child = child_; child && wanted.keep(*child)) return child;
  childDel();
  auto const child = Impl::createChild(wanted, this);
  childPut(child);
  return child;
}

// Replacing a child notifies twice: childDel() reports the old one, then null is passed for the
// new one. The loop is needed because a watcher of the first may put another child in.
void ChildBase::childPut(Ptr<Entity> child) {
  if (child == child_) return;
  if (child) Impl::requireNoOwner(*child, this);
  Ptr<Entity> const holdOwner(owner());
  while (child_) childDel();
  if (!child) return;
  if (Impl::isOver(*owner())) return Impl::detach(*child);
  Impl::adopt(*child, this);
  child_ = child;
  notify(nullptr);
}

Ptr<Entity> ChildBase::childDel() {
  Ptr<Entity> const holdOwner(owner());
  Ptr<Entity> old;
  // Emptied before the child is detached, so its cleanup finds no child here, and a nested
  // childDel() has nothing left to do.
  old.swap(child_);
  if (!old) return old;
  Impl::detach(*old);
  notify(old.get());
  return old;
}

Tree ChildBase::tree() const { return Impl::childTree(child_.get()); }

void ChildBase::treeIs(Tree const& change) {
  if (change.kind == Tree::Kind::nothing) return void(childDel());
  // An existing child is changed in place, without a notification from this member. Only a new one
  // is put.
  if (auto const made = Impl::childTreeIs(child_.get(), change, maker())) childPut(made);
}

void ChildBase::endMachines() {
  if (child_) Impl::endMachines(*child_);
}

void ChildBase::release() {
  Ptr<Entity> child;
  child.swap(child_);
  if (child) Impl::detach(*child);
}

}  // namespace Kuv
