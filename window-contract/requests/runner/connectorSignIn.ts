/** Signing in to connectors: those of this computer, those of the cloud, and with what other programs here know. */
import type { McpOAuthStartReason } from '../../../core-contracts/mcp/forms.ts';
import { list, orNull } from '../../../shared/reading/read.ts';
import { any } from '../../../shared/reading/values.ts';
import { recordOrNull } from '../arguments.ts';
import { event, NOTHING } from '../group.ts';
import { guardedRequest, request } from '../request.ts';
import type { OperationResult } from './operation.ts';
import { id, word } from './runnerArguments.ts';

/** One sign-in that was begun since the start of the application. */
export interface McpOAuthDeviceFlow {
  serverId: string;
  phase: 'authorizing' | 'completed' | 'failed' | 'cancelled';
  reason: McpOAuthStartReason;
  /** Why it failed. */
  code: string | null;
  startedAt: string;
  expiresAt: string;
  finishedAt: string | null;
}

/** A credential without its tokens: the only form in which it is told to anybody. */
export interface McpOAuthSignedIn {
  serverId: string;
  issuer: string;
  credentialRef: string;
  scopesGranted: string[];
  accessExpiresAt: string | null;
  status: 'active' | 'needs_reauth' | 'revoked';
}

export interface DeviceMcpOAuthStatus {
  /** False where there is no keychain for what a sign-in leaves behind. */
  available: boolean;
  /** Whether Core hears of it. */
  core: 'unknown' | 'ok' | 'off' | 'failed';
  flows: McpOAuthDeviceFlow[];
  states: McpOAuthSignedIn[];
  /** The keychain did not answer: whoever is signed in is still so. */
  unreadable: boolean;
}

type Refused = { ok: false; code: string };

/** What became of one credential that the Runner needs. */
export interface HandedCredential {
  credentialRef: string;
  envName: string;
  target: 'env' | 'header';
  outcome: 'granted' | 'runner_unavailable' | 'keychain_unavailable' | 'keychain_item_missing' | 'runner_refused';
  code?: string;
}

/** Names and outcomes, never a value. */
export type ServerEnabled = { ok: true; serverId: string; registered: number; results: HandedCredential[] } | Refused;

export interface ImportedCredential {
  ref: string;
  store: 'keychain' | 'core';
  /** `value_unavailable`: it was not found here, and the person may type it. */
  outcome:
    | 'stored'
    | 'task_invalid'
    | 'value_unavailable'
    | 'keychain_unavailable'
    | 'core_unavailable'
    | 'core_refused';
  code?: string;
}

export const connectorSignInRequests = {
  /** Begins a sign-in in the browser, and does not wait for its end. */
  'localRunner:mcpOAuthAuthorize': guardedRequest(
    request<[serverId: string, reason?: string], { ok: true; flow: McpOAuthDeviceFlow } | Refused>()(id, word(32)),
  ),
  'localRunner:mcpOAuthCancel': guardedRequest(
    request<[serverId: string], { ok: true; flow: McpOAuthDeviceFlow } | Refused>()(id),
  ),
  'localRunner:mcpOAuthRevoke': guardedRequest(
    request<
      [credentialRef: string],
      { ok: true; revoked: boolean; remoteRevocation: 'revoked' | 'failed' | 'unsupported' } | Refused
    >()(word(256)),
  ),
  'localRunner:deviceMcpOAuthStatus': request<[], OperationResult<DeviceMcpOAuthStatus>>()(),

  /** A connector of this computer was turned on: the Runner gets the credentials that it names, as its own reader finds them. */
  'localRunner:enableDeviceMcpCredentials': guardedRequest(request<[config: unknown], ServerEnabled>()(recordOrNull)),
  'localRunner:forgetDeviceMcpCredentials': guardedRequest(request<[serverId: string], { ok: true }>()(id)),
  /** At most 64 tasks; further ones get no result. A bad one has an outcome of its own. */
  'localRunner:storeMcpImportCredentials': guardedRequest(
    request<[tasks: unknown], OperationResult<{ results: ImportedCredential[] }>>()(orNull(list(any))),
  ),

  /** Opens the page of a sign-in that Core has begun. */
  'kernelMcp:openOAuthAuthorization': request<[flowId: string], { ok: true } | Refused>()(word(64)),
};

export const connectorSignInEvents = {
  /** A sign-in has begun or ended, or a credential is another one: ask for the status again. */
  'localRunner:mcpOAuthChanged': event<Record<string, never>>(() => NOTHING),
};
