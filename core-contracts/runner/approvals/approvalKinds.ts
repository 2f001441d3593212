/**
 * What the Runner asks the person for, and how much each question weighs.
 * `LOCAL_APPROVAL_DECIDERS`, and all about secrets and the VPN but `LOCAL_RUNNER_SSH_SECRET_CHANNEL_CAPABILITY`, are
 * assumed.
 */
import { byteLength } from '../../../shared/reading/values.ts';

/** In Core's order: new kinds come last. */
export const LOCAL_APPROVAL_KINDS = [
  'write_outside_root',
  'network',
  'escalation',
  'sandbox_denied',
  'desktop_action',
  'write',
  'command',
  'app_control',
  'user_terminal',
  'terminal_takeover',
  'file_batch',
  'task_scope_grant',
  'run_unsandboxed_grant',
  'remote_tool',
  'browser_action',
  'ssh_host_key',
  'ssh_credential',
  'vpn_connect',
  'vpn_takeover',
  'engine_install',
] as const;
export type LocalApprovalKind = (typeof LOCAL_APPROVAL_KINDS)[number];

/** Approved only with the danger acknowledged, and never for later. */
export const LOCAL_APPROVAL_ACK_REQUIRED_KINDS = [
  'escalation',
  'sandbox_denied',
  'user_terminal',
] as const satisfies readonly LocalApprovalKind[];
export const approvalNeedsAcknowledgement = (kind: LocalApprovalKind): boolean =>
  (LOCAL_APPROVAL_ACK_REQUIRED_KINDS as readonly string[]).includes(kind);

/** These leave the sandbox or widen the folder: the person confirms them in a box of the system. */
export const LOCAL_APPROVAL_HIGH_RISK_KINDS = [
  'sandbox_denied',
  'escalation',
  'write_outside_root',
  'user_terminal',
  'file_batch',
  'task_scope_grant',
  'run_unsandboxed_grant',
] as const satisfies readonly LocalApprovalKind[];
export type HighRiskApprovalKind = (typeof LOCAL_APPROVAL_HIGH_RISK_KINDS)[number];
export const isHighRiskApproval = (kind: LocalApprovalKind): kind is HighRiskApprovalKind =>
  (LOCAL_APPROVAL_HIGH_RISK_KINDS as readonly string[]).includes(kind);

/** Who settled a question, in the Runner's row about it. */
export const LOCAL_APPROVAL_DECIDERS = ['user', 'policy', 'host', 'timeout'] as const;
/** Why this application refused for the person. */
export const LOCAL_APPROVAL_DENIED_REASONS = ['automation_context', 'native_dialog_cancelled'] as const;
export type ApprovalDeniedReason = (typeof LOCAL_APPROVAL_DENIED_REASONS)[number];

/** Runners with these names in their answer take typed secrets from here, past the window's cards. */
export const LOCAL_RUNNER_SSH_SECRET_CHANNEL_CAPABILITY = 'ssh.secret_channel.v1';
export const LOCAL_RUNNER_VPN_SECRET_CHANNEL_CAPABILITY = 'vpn.secret_channel.v1';

export const LOCAL_APPROVAL_SSH_SECRET_KINDS = ['password', 'passphrase', 'verification_code'] as const;
export const LOCAL_VPN_PROVIDERS = ['openvpn'] as const;
export const LOCAL_VPN_TAKEOVER_KINDS = [
  'login_url',
  'profile_path',
  'username',
  'password',
  'verification_code',
  'key_passphrase',
] as const;
/** Whether the person types the answer; the others open a page or pick a file. */
export const vpnTakeoverTyped = (kind: string | null): boolean =>
  kind !== null && kind !== 'login_url' && kind !== 'profile_path';

export const LOCAL_SSH_SECRET_MAX_BYTES = 4_096;
/** A typed answer, or the path of a chosen file: one line that fits. */
export const localSshSecretValid = (secret: unknown): secret is string =>
  typeof secret === 'string' &&
  secret !== '' &&
  !/[\0\r\n]/.test(secret) &&
  byteLength(secret) <= LOCAL_SSH_SECRET_MAX_BYTES;
