// Mounts tables for as long as an object exists, and builds the paths of a VRF's tables.
#pragma once

#include "Kuv/Dir.h"
#include "Model/Model.h"
#include "Quarm/SharedMem.h"

namespace Model {

// Mounts a table for reading. If no process has written the table yet, it is empty, and fills when its writer starts.
// If mounting fails, operator() returns null.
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

// Mounts a table for writing. Throws std::runtime_error if that fails.
template <class T> class WrittenTable : MountedTable<T> {
 public:
  WrittenTable(Ptr<KuvSharedMem::EntityManager> manager, String path, std::map<String, U32> capacity = {})
      : MountedTable<T>(std::move(manager), std::move(path), {true, std::move(capacity)}) {
    if (!this->table_) throw std::runtime_error(this->path_ + ": this table cannot be opened for writing");
  }
  T* operator->() const { return this->table_.get(); }
};

// Returns a path such as "routing/vrf/status/blue", or "routing/status" for the default VRF.
inline String vrfPath(String const& directory, String const& table, VrfName const& vrf) {
  return vrf == "default" ? directory + "/" + table : directory + "/vrf/" + table + "/" + vrf;
}
// Returns the path of the VRF's forwarding entries. In mode 2, all VRFs share one table.
inline String forwardingPath(VrfName const& vrf, U32 fecMode) {
  return fecMode == 2 ? "forwardingGen/unifiedStatus" : vrfPath("forwardingGen", "status", vrf);
}

}  // namespace Model
