// What the system must allow before Palvo can see and use this computer.
export { PermissionList, PermissionRow } from "./PermissionList";
export { permissionNames, usePermissions } from "./usePermissions";
