import { GroupMemberRole } from '../../../sdk/system/levels';

/** The roles that can be granted, from the lowest. Each label is also the role's name. */
export const GRANTABLE_ROLES = [
  { value: GroupMemberRole.Reader, label: 'Reader', meaning: 'Can view group content' },
  { value: GroupMemberRole.Writer, label: 'Writer', meaning: 'Can create and edit content' },
  { value: GroupMemberRole.Admin, label: 'Admin', meaning: 'Can manage members and settings' },
  {
    value: GroupMemberRole.Owner,
    label: 'Owner',
    meaning: 'Full control including group deletion',
  },
];
