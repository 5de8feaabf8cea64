// Tables that are mounted for as long as somebody holds them, and where those of a VRF are.
#pragma once

#include "Kuv/Dir.h"
#include "Model/Model.h"
#include "Quarm/SharedMem.h"

namespace Model {

// To read. One that nobody has written yet is there too, and fills when its writer comes. Null when it cannot be.
template <class T> class MountedTable {
 public:
  MountedTable() = default;
  MountedTable(Ptr<KuvSharedMem::EntityManager> manager, String path, KuvSharedMem::MountInfo const& info = {})
      : manager_(std::move(manager)), path_(std::move(path)) {
    if (!manager_->doMount(path_, Kuv::typeName<T>(), info)) return;
    table_ = boost::static_pointer_cast<T>(manager_->getEntity(path_));
  }
  MountedTable(MountedTable const&) = delete;
  ~MountedTable() {
    if (table_) manager_->doUnmount(path_);
  }
  Ptr<T const> operator()() const { return table_; }

 protected:
  Ptr<KuvSharedMem::EntityManager> const manager_;
  String const path_;
  Ptr<T> table_;
};

// To write. Throws when it cannot be.
template <class T> class WrittenTable : MountedTable<T> {
 public:
  WrittenTable(Ptr<KuvSharedMem::EntityManager> manager, String path, std::map<String, U32> capacity = {})
      : MountedTable<T>(std::move(manager), std::move(path), {true, std::move(capacity)}) {
    if (!this->table_) throw std::runtime_error(this->path_ + " cannot be written");
  }
  T* operator->() const { return this->table_.get(); }
};

// "routing/vrf/status/blue", and for the default VRF "routing/status".
inline String vrfPath(String const& directory, String const& table, VrfName const& vrf) {
  return vrf == "default" ? directory + "/" + table : directory + "/vrf/" + table + "/" + vrf;
}
// The VRF's forwarding entries. In mode 2 those of all VRFs stand in one table.
inline String forwardingPath(VrfName const& vrf, U32 fecMode) {
  return fecMode == 2 ? "forwardingGen/unifiedStatus" : vrfPath("forwardingGen", "status", vrf);
}

}  // namespace Model
