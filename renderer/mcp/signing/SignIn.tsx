import { useEffect, useState } from 'react';
import {
  buildKernelMcpOAuthDeviceAuthorize,
  buildKernelMcpOAuthStart,
  type KernelMcpOAuthFailure,
  type McpOAuthStartV1,
  kernelMcpOAuthPaths as paths,
  readKernelMcpOAuthDeviceRequest,
  readKernelMcpOAuthDeviceRequestStatus,
  readKernelMcpOAuthFailure,
  readKernelMcpOAuthFlowStatus,
  readKernelMcpOAuthServerState,
  readKernelMcpOAuthStart,
} from '../../../core-adapter/mcp/oauthRecords.ts';
import type { McpOAuthStartReason } from '../../../core-contracts/mcp/forms.ts';
import { own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import type { McpOAuthSignedIn } from '../../../window-contract/requests/runner/connectorSignIn.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Coming, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import {
  askKernel,
  type Connector,
  connectorChange,
  lookAtConnectors,
  projectOf,
  readKernel,
  useThisComputer,
} from '../catalog/catalog.ts';
import { connectorsWords } from '../catalog/connectorsWords.ts';
import { Facts, type FactsProps } from '../catalog/Facts.tsx';
import { hasSignIn, turnOf } from '../catalog/turn.ts';
import { ManualClient } from './ManualClient.tsx';
import { cancelSignIn, lookAtSignIns, plainAnswer, signIn, signOut, useSignIns } from './signIns.ts';
import { registrationWords, signWords } from './signWords.ts';

/** Who is signed in to a connector, and the way in and out. Nothing stands here for one that asks nobody. */
export function SignIn({ connector }: { connector: Connector }) {
  const t = useWords(connectorsWords);
  const thisComputer = useThisComputer();
  const { entry, server } = connector;
  const site = (entry?.config ?? server)?.executionSite;
  const turn = turnOf(connector);
  const isAsked = turn === 'signIn';
  if (!hasSignIn(connector)) return turn === 'key' ? <Notice kind="warning">{t.needsKey}</Notice> : null;
  if (site?.kind === 'cloud_isolated') return <InCloud connector={connector} isAsked={isAsked} />;
  if (site?.deviceId === thisComputer) return <Here connector={connector} isAsked={isAsked} />;
  return isAsked ? <Elsewhere connector={connector} /> : null;
}

interface PlaceProps {
  connector: Connector;
  /** The connector has refused the last call for want of a sign-in. */
  isAsked: boolean;
}

/** A connector may want more than it was allowed when somebody signed in. */
function reasonOf(server: Connector['server'], wasSignedIn: boolean): McpOAuthStartReason {
  if (!wasSignedIn) return 'first';
  return (server?.state?.detail.requiredScopes.length ?? 0) > 0 ? 'step_up' : 'reauth';
}

const hostOf = (address: string) => URL.parse(address)?.host ?? address;
const WHY = {
  oauth_denied: 'denied',
  expired: 'tooLate',
  oauth_registration_unavailable: 'notRegistered',
  keychain_read_failed: 'locked',
  keychain_write_failed: 'locked',
} as const;

function Here({ connector: { serverId, server }, isAsked }: PlaceProps) {
  const t = useWords(signWords);
  const status = useSignIns();
  const signing = useAction(signIn);
  const cancelling = useAction(cancelSignIn);
  const leaving = useAction(async ({ credentialRef, status: was }: McpOAuthSignedIn) => {
    const gone = await signOut(credentialRef);
    // Whoever has the token could go on using it.
    return isRefusal(gone) ? gone : { isUnclear: was === 'active' && gone.remoteRevocation !== 'revoked' };
  });
  const { isAsking } = useAnswer(lookAtSignIns);
  if (!status) return isAsking ? <Coming /> : null;
  if (!status.available) return isAsked ? <Notice kind="warning">{t.noKeychain}</Notice> : null;
  if (status.unreadable) {
    const again = (
      <Button size="small" onClick={() => void lookAtSignIns()}>
        {t.lookAgain}
      </Button>
    );
    return (
      <Notice kind="warning" action={again}>
        {t.locked}
      </Notice>
    );
  }
  const flow = status.flows.find(one => one.serverId === serverId);
  if (flow?.phase === 'authorizing') {
    const cancel = (
      <Button size="small" busy={cancelling.isBusy} onClick={() => void cancelling.run(serverId)}>
        {t.cancel}
      </Button>
    );
    return <Notice action={cancel}>{t.inBrowser}</Notice>;
  }
  const accounts = status.states.filter(one => one.serverId === serverId);
  const isActive = accounts.some(one => one.status === 'active');
  // What was last heard of the connector may be older than the sign-in.
  const isNewer = flow?.phase === 'completed' && (flow.finishedAt ?? '') > (server?.state?.updatedAt ?? '');
  // Core remembers that somebody was signed in, also when nobody is any more.
  const isForAccounts = accounts.length > 0 || server?.state?.detail.oauthDetail?.site === 'device';
  const isNeeded = (isAsked && !(isActive && isNewer)) || (isForAccounts && !isActive);
  const begin = (reason: McpOAuthStartReason) => void signing.run(serverId, reason);
  return (
    <section>
      {isNeeded && (
        <Notice
          kind="warning"
          action={
            <Button
              kind="primary"
              size="small"
              busy={signing.isBusy}
              onClick={() => begin(reasonOf(server, accounts.length > 0))}
            >
              {t.signIn}
            </Button>
          }
        >
          {accounts.length > 0 ? t.signInAgain : t.signInFirst}
        </Notice>
      )}
      {flow?.phase === 'failed' && (
        <Notice code={flow.code}>{t[WHY[flow.code as keyof typeof WHY] ?? 'notDone']}</Notice>
      )}
      <Refused refusal={signing.refusal}>{t.notBegun}</Refused>
      {accounts.map(account => {
        const host = hostOf(account.issuer);
        const isIn = account.status === 'active';
        return (
          <div key={account.credentialRef} className="ConnectorBody-line">
            <span>{isIn ? t.signedIn(host) : t.ended(host)}</span>
            <Button size="small" busy={leaving.isBusy} onClick={() => void leaving.run(account)}>
              {isIn ? t.signOut : t.forget}
            </Button>
          </div>
        );
      })}
      <Refused refusal={leaving.refusal}>{t.notSignedOut}</Refused>
      {leaving.answer?.isUnclear && <Notice kind="warning">{t.goneHere}</Notice>}
      {isActive && <OtherAccount isBusy={signing.isBusy} onWanted={() => begin('switch_account')} />}
    </section>
  );
}

function OtherAccount({ isBusy, onWanted }: { isBusy: boolean; onWanted(): void }) {
  const t = useWords(signWords);
  return (
    <div className="ConnectorBody-buttons">
      <Button kind="quiet" size="small" busy={isBusy} onClick={onWanted}>
        {t.otherAccount}
      </Button>
    </div>
  );
}

const FOLLOW_EVERY_MS = 2_000;

/** Core's contract leaves open under which name an answer holds its record. */
const within =
  <T extends object>(read: (value: unknown) => T | null | undefined) =>
  (payload: unknown): T | null => {
    const { ok, ...held } = object(payload) ?? {};
    for (const value of [held, ...Object.values(held)]) {
      const found = read(value);
      if (found) return found;
    }
    return null;
  };

interface Followed {
  path: string | null;
  expiresAt: string;
  read(payload: unknown): { outcome: string | null } | null;
}

/** Asks how a sign-in goes that goes on elsewhere, until it has ended or its time is over. */
function followToEnd({ path, expiresAt, read }: Followed, onEnd: (outcome: string) => void): () => void {
  let isOver = false;
  const timer = setInterval(async () => {
    const told = await readKernel(path, read);
    const ended = isRefusal(told) ? null : told.outcome;
    if (isOver || (ended === null && Date.parse(expiresAt) >= Date.now())) return;
    stop();
    onEnd(ended ?? 'expired');
    void lookAtConnectors();
  }, FOLLOW_EVERY_MS);
  const stop = () => {
    isOver = true;
    clearInterval(timer);
  };
  return stop;
}

/** Core signs people in to what runs there. The page only names the sign-in, never its address. */
function InCloud({ connector: { serverId, server, entry }, isAsked }: PlaceProps) {
  const t = useWords(signWords);
  const ways = useWords(registrationWords);
  const [flow, setFlow] = useState<McpOAuthStartV1 | null>(null);
  const [isOpen, setOpen] = useState(false);
  const [outcome, setOutcome] = useState<string | null>(null);
  const [failure, setFailure] = useState<KernelMcpOAuthFailure | null>(null);
  const { detail, updatedAt } = server?.state ?? {};
  // Core may say in one word how things stand. Then it is asked for more.
  const told = useAnswer(
    async () => (detail?.oauth ? readKernel(paths.serverState(serverId), within(readKernelMcpOAuthServerState)) : null),
    updatedAt,
  );
  const oauth = detail?.oauthDetail ?? told.answer;
  const ref = oauth?.credentialRef ?? null;
  const reason = reasonOf(server, ref !== null);

  const starting = useAction(async (why: McpOAuthStartReason) => {
    setOutcome(null);
    const body = buildKernelMcpOAuthStart({ serverId, projectId: projectOf(entry), reason: why });
    const answer = await askKernel(paths.start(), 'POST', body);
    setFailure(isRefusal(answer) ? readKernelMcpOAuthFailure(own({ ...answer }, 'payload')) : null);
    const start = await part(Promise.resolve(answer), ({ payload }) =>
      readKernelMcpOAuthStart(own(object(payload) ?? {}, 'start')),
    );
    if (!isRefusal(start)) setFlow(start);
    return start;
  });
  const opening = useAction(async (flowId: string) => {
    const opened = await plainAnswer(api.kernelMcp.openOAuthAuthorization(flowId));
    if (!isRefusal(opened)) setOpen(true);
    return opened;
  });
  const cancelling = useAction(async (flowId: string) => {
    setFlow(null);
    setOpen(false);
    return askKernel(paths.cancelFlow(flowId), 'POST', {});
  });
  const stateAtCore = () => readKernel(paths.serverState(serverId), within(readKernelMcpOAuthServerState));
  const leaving = useAction(
    (credentialRef: string) =>
      // The list may leave out who is signed in.
      connectorChange(askKernel(paths.revokeCredential(credentialRef), 'POST', {}), () => null),
    async credentialRef => {
      const now = await stateAtCore();
      return isRefusal(now) ? null : now.credentialRef !== credentialRef;
    },
  );

  useEffect(() => {
    if (!flow || !isOpen) return;
    const { flowId, expiresAt } = flow;
    return followToEnd({ path: paths.flow(flowId), expiresAt, read: within(readKernelMcpOAuthFlowStatus) }, ended => {
      setFlow(null);
      setOpen(false);
      setOutcome(ended);
    });
  }, [flow, isOpen]);

  if (flow) {
    const { authorizationHost, issuerHost, mcpServerHost, tokenGoesTo, scopes, newScopes, registration } = flow.display;
    const facts: FactsProps['rows'] = [
      [t.scopes, scopes.join(', ')],
      [t.newScopes, newScopes.length < scopes.length ? newScopes.join(', ') : null],
      [t.signInAt, issuerHost === authorizationHost ? null : issuerHost],
      [t.keyGoesTo, tokenGoesTo === mcpServerHost ? null : tokenGoesTo],
      [t.registration, Object.hasOwn(ways, registration) ? ways[registration as keyof typeof ways] : registration],
    ];
    return (
      <section>
        <p>{isOpen ? t.inBrowser : t.about(authorizationHost, mcpServerHost)}</p>
        {!isOpen && <Facts rows={facts} />}
        <Refused refusal={opening.refusal}>{t.notBegun}</Refused>
        <div className="ConnectorBody-buttons">
          <Button
            kind={isOpen ? 'quiet' : 'primary'}
            size="small"
            busy={opening.isBusy}
            onClick={() => void opening.run(flow.flowId)}
          >
            {isOpen ? t.openAgain : t.continue}
          </Button>
          <Button size="small" onClick={() => void cancelling.run(flow.flowId)}>
            {t.cancel}
          </Button>
        </div>
      </section>
    );
  }
  if (detail?.oauth && !oauth && told.isAsking) return <Coming />;
  const isSignedIn = ref !== null && !isAsked;
  if (!isAsked && !isSignedIn) return null;
  return (
    <section>
      {isAsked ? (
        <Notice
          kind="warning"
          action={
            <Button kind="primary" size="small" busy={starting.isBusy} onClick={() => void starting.run(reason)}>
              {t.signIn}
            </Button>
          }
        >
          {ref === null ? t.signInFirst : t.signInAgain}
        </Notice>
      ) : (
        <>
          <div className="ConnectorBody-line">
            <span>{t.signedIn(hostOf(oauth?.issuer ?? ''))}</span>
            <Button size="small" busy={leaving.isBusy} onClick={() => void leaving.run(ref!)}>
              {t.signOut}
            </Button>
          </div>
          <OtherAccount isBusy={starting.isBusy} onWanted={() => void starting.run('switch_account')} />
        </>
      )}
      {outcome !== null && !['completed', 'cancelled'].includes(outcome) && <Notice code={outcome}>{t.notDone}</Notice>}
      {failure?.code === 'oauth_registration_unavailable' ? (
        <ManualClient
          issuer={oauth?.issuer ?? null}
          redirectUri={failure.redirectUri}
          onSaved={() => void starting.run(reason)}
        />
      ) : (
        <Refused refusal={starting.refusal}>{t.notBegun}</Refused>
      )}
      <Refused refusal={leaving.refusal}>{t.notSignedOut}</Refused>
    </section>
  );
}

function Elsewhere({ connector: { serverId, server } }: { connector: Connector }) {
  const t = useWords(signWords);
  const [outcome, setOutcome] = useState<string | null>(null);
  const asking = useAction(() => {
    setOutcome(null);
    const reason = reasonOf(server, Boolean(server?.state?.detail.oauthDetail?.credentialRef));
    const body = buildKernelMcpOAuthDeviceAuthorize({ serverId, reason });
    return part(askKernel(paths.deviceAuthorize(), 'POST', body), it => ({
      // Without it the computer was asked all the same.
      request: within(readKernelMcpOAuthDeviceRequest)(it.payload),
    }));
  });
  const request = asking.answer?.request;
  useEffect(() => {
    if (!request) return;
    const { requestId, expiresAt } = request;
    const read = within(readKernelMcpOAuthDeviceRequestStatus);
    return followToEnd({ path: paths.deviceRequest(requestId), expiresAt, read }, setOutcome);
  }, [request]);
  const isAsked = asking.answer !== null && outcome === null;
  const button = (
    <Button size="small" busy={asking.isBusy} onClick={() => void asking.run()}>
      {t.askThere}
    </Button>
  );
  return (
    <>
      <Notice kind="warning" action={!isAsked && button}>
        {isAsked ? t.askedThere : t.elsewhere}
      </Notice>
      {outcome !== null && outcome !== 'completed' && <Notice code={outcome}>{t.notDone}</Notice>}
      <Refused refusal={asking.refusal}>{t.notBegun}</Refused>
    </>
  );
}
