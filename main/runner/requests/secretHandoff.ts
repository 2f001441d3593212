/**
 * Hands the Runner what a person typed or picked for a sign-in. It goes from here to the Runner once: no page, no log and
 * no file ever has it, and neither has anybody the token by which the Runner takes it.
 */
import { isAbsolute } from 'node:path';
import {
  LOCAL_RUNNER_SSH_SECRET_CHANNEL_CAPABILITY,
  LOCAL_RUNNER_VPN_SECRET_CHANNEL_CAPABILITY,
  localSshSecretValid,
  vpnTakeoverTyped,
} from '../../../core-contracts/runner/approvals/approvalKinds.ts';
import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { hasFeature, type RunnerLink, requireConnection } from '../connection/runnerLink.ts';

/** The cards that wait, and their tokens. */
export interface SecretCards {
  find(approvalId: string): LocalApprovalRequest | null;
  hasSecretToken(approvalId: string): boolean;
  /** Forgets it: a token serves once. */
  takeSecretToken(approvalId: string): string | null;
  /** Takes the card away and tells the window. */
  settle(approvalId: string): unknown;
}

export interface SecretHandoffOptions {
  link: Pick<RunnerLink, 'current'>;
  cards: SecretCards;
  /** The system's box for one file; null when the person closed it, and without the function there is none. */
  pickFile?(title: string, extensions: string[]): Promise<string | null>;
  /** In the person's browser. */
  openExternal?(url: string): Promise<unknown>;
  log: Pick<Log, 'info'>;
}

const FAMILIES = {
  ssh: { kind: 'ssh_credential', channel: LOCAL_RUNNER_SSH_SECRET_CHANNEL_CAPABILITY },
  vpn: { kind: 'vpn_takeover', channel: LOCAL_RUNNER_VPN_SECRET_CHANNEL_CAPABILITY },
} as const;
type Family = keyof typeof FAMILIES;

export function createSecretHandoff({ link, cards, pickFile, openExternal, log }: SecretHandoffOptions) {
  function cardOf(approvalId: unknown, family: Family, isFor: (takeover: string | null) => boolean = () => true) {
    const card = typeof approvalId === 'string' ? cards.find(approvalId) : null;
    if (card?.kind !== FAMILIES[family].kind || !isFor(card.vpn?.takeover ?? null))
      throw hostError('approval_not_found');
    return card;
  }

  function requireChannel({ approvalId }: LocalApprovalRequest, family: Family) {
    const connection = requireConnection(link);
    if (!hasFeature(connection, FAMILIES[family].channel)) throw hostError(`${family}_secret_channel_unavailable`);
    if (!cards.hasSecretToken(approvalId)) throw hostError(`${family}_secret_token_unknown`);
    return connection;
  }

  async function provideTakeoverSecret(card: LocalApprovalRequest, secret: string, family: Family) {
    const { approvalId, kind } = card;
    const { rpc } = requireChannel(card, family);
    // Gone before it is sent: the Runner takes it once, whatever comes of it.
    const token = cards.takeSecretToken(approvalId);
    const answer = await rpc.request('host.secret.provide', { token, secret });
    if (!isRecord(answer) || own(answer, 'accepted') !== true) throw hostError(`${family}_secret_not_accepted`);
    cards.settle(approvalId);
    log.info(`Local approval ${approvalId} (${kind}): answered on this device`);
    return { approvalId, accepted: true };
  }

  return {
    provideSshSecret: (approvalId: unknown, secret: unknown) =>
      call(() => {
        const card = cardOf(approvalId, 'ssh');
        requireChannel(card, 'ssh');
        if (!localSshSecretValid(secret)) throw hostError('ssh_secret_invalid');
        return provideTakeoverSecret(card, secret, 'ssh');
      }, 'ssh_secret_failed'),
    provideVpnSecret: (approvalId: unknown, secret: unknown) =>
      call(() => {
        const card = cardOf(approvalId, 'vpn', vpnTakeoverTyped);
        if (!localSshSecretValid(secret)) throw hostError('vpn_secret_invalid');
        return provideTakeoverSecret(card, secret, 'vpn');
      }, 'vpn_secret_failed'),
    /** The window never learns which file it was. */
    pickVpnProfile: (approvalId: unknown) =>
      call(async () => {
        const card = cardOf(approvalId, 'vpn', takeover => takeover === 'profile_path');
        if (!pickFile) throw hostError('vpn_profile_picker_unavailable');
        const path = await pickFile('Choose the OpenVPN profile', ['ovpn', 'conf']);
        if (path === null) return { approvalId: card.approvalId, accepted: false };
        const fits = isAbsolute(path) && /\.(?:ovpn|conf)$/i.test(path) && localSshSecretValid(path);
        if (!fits) throw hostError('vpn_profile_invalid');
        // The card may have been settled while the box was open.
        return provideTakeoverSecret(cardOf(card.approvalId, 'vpn'), path, 'vpn');
      }, 'vpn_secret_failed'),
    openVpnSignIn: (approvalId: unknown) =>
      call(async () => {
        const { vpn } = cardOf(approvalId, 'vpn', takeover => takeover === 'login_url');
        if (!vpn?.authUrl) throw hostError('approval_not_found');
        if (!openExternal) return { opened: false };
        if (!URL.canParse(vpn.authUrl) || new URL(vpn.authUrl).protocol !== 'https:')
          throw hostError('vpn_sign_in_invalid');
        await openExternal(new URL(vpn.authUrl).href);
        return { opened: true };
      }, 'vpn_sign_in_failed'),
  };
}
