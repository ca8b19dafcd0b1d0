import type { ContractCatalogContract } from '../contracts/system/contract-catalog';
import type { FilesContract } from '../contracts/system/file-contents';
import type { GroupMembersContract } from '../contracts/system/group-members';
import type { HttpContract } from '../contracts/system/http';
import type { IdentityContract } from '../contracts/system/identity-shape';
import type { NotificationsContract } from '../contracts/system/notifications-shape';
import type { SchedulerContract } from '../contracts/system/scheduler';
import {
  contractCatalogContractId,
  filesContractId,
  groupMembersContractId,
  httpContractId,
  identityContractId,
  notificationsContractId,
  schedulerContractId,
} from '../system/ids';
import { contractRef } from './contract-ref';

// The system's contracts that packages use most: `pkg.consumes(SystemHttp)`, then `SystemHttp(ctx).tools`.

/** HTTPS requests to the hosts in the package's `network.allowedHosts`. */
export const SystemHttp = contractRef<HttpContract>(httpContractId, 1);
/** Who is signed in. */
export const SystemIdentity = contractRef<IdentityContract>(identityContractId, 1);
/** The people of the group in which the package runs. */
export const SystemGroupMembers = contractRef<GroupMembersContract>(groupMembersContractId, 1);
/** Runs one of the package's own tools later, also after a restart. */
export const SystemScheduler = contractRef<SchedulerContract>(schedulerContractId, 1);
/** Tells the user, or other members of the group. */
export const SystemNotifications = contractRef<NotificationsContract>(notificationsContractId, 1);
/** The contracts that are there to be called. */
export const SystemContractCatalog = contractRef<ContractCatalogContract>(
  contractCatalogContractId,
  1,
);
/** Saves and reads files. `saveWholeFile` and `readWholeFile` move large ones in pieces. */
export const SystemFiles = contractRef<FilesContract>(filesContractId, 1);
