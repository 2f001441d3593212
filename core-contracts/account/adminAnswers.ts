/** What Core tells administrators. */ // assumed
import { orNull, type Read, readable, record } from '../../shared/reading/read.ts';
import { bool, code, count, line, text, time } from '../../shared/reading/values.ts';

/** Whether the administrator has signed in a second time. */
export const AdminSignInStatus = record({ signedIn: bool });

const AdminUser = record({
  id: line(128),
  email: text(320),
  name: orNull(text(200)),
  plan: orNull(code(64)),
  role: orNull(code(64)),
  /** `active` or `disabled`. */
  status: code(64),
  createdAt: orNull(time),
  sessions: orNull(count),
  devices: orNull(count),
});
export type AdminUser = Read<typeof AdminUser>;
export const AdminUserAnswer = record({ user: AdminUser });
export const AdminUsersAnswer = record({
  users: readable(AdminUser),
  total: orNull(count),
  nextCursor: orNull(text(512)),
});

const used = { input: count, output: count, credits: count };
export const AdminUsageSummary = record({ users: count, ...used });
const AdminUserUsage = record({ userId: line(128), email: text(320), ...used });
export const AdminUsageUsersAnswer = record({ users: readable(AdminUserUsage) });
