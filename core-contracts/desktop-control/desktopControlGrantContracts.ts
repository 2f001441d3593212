/**
 * Whether the person lets the assistant use this computer, as Core keeps it. The window reads it again by the same
 * rules.
 * `DESKTOP_CONTROL_GRANT_TYPE`, `DESKTOP_CONTROL_GRANT_SCOPE` and `FEATURE_DISABLED_CODE` are assumed.
 */
import { orNull, record, self, to, where } from '../../shared/reading/read.ts';
import { bool, count, is, like, oneOf, text, time } from '../../shared/reading/values.ts';
import { signedDeviceRoutes } from '../device-node/routes.ts';
import { DEVICE_NODE_ID } from '../device-node/values.ts';

export const DESKTOP_CONTROL_GRANT_TYPE = 'vesk_core.desktop_control_grant.v1';
export const DESKTOP_CONTROL_GRANT_SCOPE = 'desktop_control';
export const DESKTOP_CONTROL_GRANT_STATES = ['never', 'granted', 'revoked'] as const;
export const DESKTOP_CONTROL_GRANT_DEVICE_PATH = signedDeviceRoutes.controlGrant.path();
/** With status 404: Core has switched the feature off for this account. */
const FEATURE_DISABLED_CODE = 'feature_disabled';

const named = text(200);

const grant = where(
  record({
    // What Core calls them is not known for sure, and nothing here depends on it.
    type: to(named, () => DESKTOP_CONTROL_GRANT_TYPE),
    nodeId: like(DEVICE_NODE_ID),
    state: oneOf(DESKTOP_CONTROL_GRANT_STATES),
    scope: to(named, () => DESKTOP_CONTROL_GRANT_SCOPE),
    grantedAt: orNull(time),
    revokedAt: orNull(time),
    /** It is only ever given on the computer itself. */
    grantedFrom: orNull(is('device_local')),
    /** On this computer, or by the account's owner from another device. */
    revokedFrom: orNull(oneOf(['device_local', 'remote_owner'])),
    /** Sensitive steps ask the person each time. */
    sensitiveStepsAsk: bool,
    version: count,
    updatedAt: orNull(time),
    hasTimes: self(({ grantedAt, revokedAt }) => (grantedAt ?? revokedAt ?? null) !== null),
  }),
  ({ state, hasTimes, grantedAt, grantedFrom, revokedAt, revokedFrom }) =>
    ({
      never: !hasTimes,
      granted: grantedAt !== null && grantedFrom !== null,
      revoked: revokedAt !== null && revokedFrom !== null,
    })[state],
);
const answer = record({ ok: is(true), grant: to(grant, ({ hasTimes, ...known }) => known) });

export type DesktopControlGrantV1 = NonNullable<ReturnType<typeof answer>>['grant'];

/** Null for a record that breaks Core's own rules. */
export const readDesktopControlGrantResponse = (value: unknown): DesktopControlGrantV1 | null =>
  answer(value)?.grant ?? null;

export const isGrantFeatureDisabled = (status: unknown, code: unknown): boolean =>
  status === 404 && code === FEATURE_DISABLED_CODE;
