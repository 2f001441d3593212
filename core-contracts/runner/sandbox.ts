/**
 * How far the Runner can shut its commands in on this computer, as it found out itself.
 * `LOCAL_SANDBOX_PROVIDERS`, `LOCAL_SANDBOX_NETWORK_EGRESS`, `LOCAL_SANDBOX_WRITE_SCOPES` and
 * `LOCAL_SANDBOX_PROTECTED_PATHS` are assumed.
 */
import { defaulted, nullable, orNull, type Read, record, where } from '../../shared/reading/read.ts';
import { bool, digest } from '../../shared/reading/values.ts';
import { runnerCode } from './forms.ts';

/** Words that are known here; those of a later Runner read too, and show as they are. */
export const LOCAL_SANDBOX_PROVIDERS = ['os', 'container', 'vm'] as const;
export const LOCAL_SANDBOX_NETWORK_EGRESS = ['blocked', 'filtered', 'open'] as const;
export const LOCAL_SANDBOX_WRITE_SCOPES = ['none', 'folder', 'unrestricted'] as const;
export const LOCAL_SANDBOX_PROTECTED_PATHS = ['enforced', 'partial', 'none'] as const;
const STRONG_PROVIDERS: readonly string[] = ['container', 'vm'];

const report = where(
  record({
    provider: runnerCode,
    available: bool,
    unavailableReason: defaulted(nullable(runnerCode), () => null),
    verificationVersion: runnerCode,
    effectivePolicyHash: digest,
    networkEgress: runnerCode,
    filesystemWriteScope: runnerCode,
    protectedPaths: runnerCode,
  }),
  ({ available, unavailableReason }) => available === (unavailableReason === null),
);
export type SandboxReport = Read<typeof report>;
/** A report that contradicts itself is none: nobody could check what it says. */
export const sanitizeSandboxReport = orNull(report);

/** Whether folders can be given the strong isolation. */
export const allowsStrongIsolation = (reports: readonly SandboxReport[]): boolean =>
  reports.some(({ provider, available }) => available && STRONG_PROVIDERS.includes(provider));
