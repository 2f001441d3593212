/** What Core tells administrators. */ // assumed
import { or, orNull, type Read, record, rows } from '../../shared/reading/read.ts';
import { bool, code, count, int, line, oneOf, text, time } from '../../shared/reading/values.ts';
import { BetaPolicy } from './answers.ts';
import { CONTENT_REPORT_REASONS, CONTENT_REPORT_TARGET_KINDS } from './contentReports.ts';

/** Whether the administrator has signed in a second time. */
export const AdminSignInStatus = record({ signedIn: bool });

const AdminUser = record({
  id: line(128),
  /** Not everybody signs up with one. */
  email: orNull(text(320)),
  name: orNull(text(200)),
  plan: orNull(code(64)),
  role: orNull(code(64)),
  /** `active` or `disabled`. */
  status: code(64),
  createdAt: orNull(time),
  sessions: orNull(count),
  devices: orNull(count),
  /** Beside those of the plan. */
  credits: orNull(int()),
});
export type AdminUser = Read<typeof AdminUser>;
export const AdminUserAnswer = record({ user: AdminUser });
export const AdminUsersAnswer = record({
  users: rows(AdminUser),
  total: orNull(count),
  nextCursor: orNull(text(512)),
});

const used = { input: count, output: count, credits: count };
export const AdminUsageSummary = record({ users: count, ...used });
const AdminUserUsage = record({ userId: line(128), email: orNull(text(320)), ...used });
export const AdminUsageUsersAnswer = record({ users: rows(AdminUserUsage) });

const AdminReport = record({
  reportId: line(128),
  targetKind: orNull(oneOf(CONTENT_REPORT_TARGET_KINDS)),
  targetId: text(512),
  reason: or(oneOf(CONTENT_REPORT_REASONS), 'other' as const),
  note: orNull(text()),
  /** `open`, `reviewing`, `closed`, and whatever Core may add. */
  status: code(64),
  resolutionNote: orNull(text()),
  createdAt: time,
});
export type AdminReport = Read<typeof AdminReport>;
export const AdminReportAnswer = record({ report: AdminReport });
export const AdminReportsAnswer = record({ reports: rows(AdminReport), nextCursor: orNull(text(512)) });
/** What was said in the run that a report names. */
export const AdminReplayAnswer = record({ messages: rows(record({ role: code(32), content: text() })) });

export const AdminBetaPolicyAnswer = record({ policy: BetaPolicy });
const AdminInvite = record({ code: line(128), used: bool, createdAt: time });
export const AdminInvitesAnswer = record({ invites: rows(AdminInvite) });

const AdminModel = record({ modelId: line(160), displayLabel: text(200), visible: bool });
export type AdminModel = Read<typeof AdminModel>;
export const AdminModelsAnswer = record({ models: rows(AdminModel) });
export const AdminDefaultModelAnswer = record({ defaultModelId: line(160) });
