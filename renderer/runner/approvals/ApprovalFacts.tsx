import { type ReactNode, useEffect } from 'react';
import { browserCategoryText } from '../../../core-adapter/run-step-facts/browser/browserTexts.ts';
import { offeredTaskScope } from '../../../core-contracts/runner/approvals/approvalDecision.ts';
import {
  approvalNeedsAcknowledgement,
  isHighRiskApproval,
} from '../../../core-contracts/runner/approvals/approvalKinds.ts';
import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import {
  fileBatchOperationText,
  nativeFileBatchFactsFromReview,
  nativeFileBatchLines,
} from '../../../core-contracts/runner/files/fileBatchWords.ts';
import { Button } from '../../design/Button.tsx';
import { PasswordField } from '../../design/PasswordField.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { Ask } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import type { Language } from '../../state/settings.ts';
import { labelled, listed } from '../../words/joined.ts';
import { type Spoken, useLanguage, useWords } from '../../words/useWords.ts';
import { networkWords } from '../folders/folderWords.ts';
import { isTyped, type Question, rememberedRule } from './approvalAsks.ts';
import { approvals } from './approvals.ts';
import { factWords, placesOf, ruleWords, secretWords } from './approvalWords.ts';
import './ApprovalFacts.css';

const { localRunner } = api;

/** All that is known of what would happen, and what has to be ticked or typed before. */
export function ApprovalFacts({ ask: { id } }: { ask: Ask }) {
  const question = useStore(approvals, held => held.byId.get(id));
  return question ? <Facts question={question} /> : null;
}

type Row = readonly [label: string, value: ReactNode];

function Facts({ question }: { question: Question }) {
  const t = useWords(factWords);
  const rules = useWords(ruleWords);
  const language = useLanguage();
  const networks: Partial<Record<string, string>> = useWords(networkWords);
  const { request, isAcknowledged } = question;
  const { approvalId: id, kind, subject, rootId, origin, reconcile, effectiveNetwork: network } = request;
  const folders = useAnswer(() => localRunner.listBindings());
  const folder = folders.answer?.find(one => one.rootId === rootId);
  const rows: Row[] = [
    ...(folder ? [[t.folder, folder.displayPath] as const] : []),
    ...(network ? [[t.network, networks[network] ?? network] as const] : []),
    ...rowsOf(request, t, rules, language),
  ];
  return (
    <div className="ApprovalFacts">
      {subject && <code className="ApprovalFacts-subject">{subject}</code>}
      {isHighRiskApproval(kind) && <Review question={question} />}
      {rows.length > 0 && (
        <dl>
          {rows.map(([label, value]) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      {reconcile && <p>{t.mayBeDone}</p>}
      {origin && <p>{t.elsewhere}</p>}
      {approvalNeedsAcknowledgement(kind) && (
        <label className="ApprovalFacts-tick">
          <input
            type="checkbox"
            checked={isAcknowledged}
            onChange={event => approvals.change(id, { isAcknowledged: event.target.checked })}
          />
          {t.acknowledge}
        </label>
      )}
      {isTyped(request) && <Secret question={question} />}
      {kind === 'vpn_takeover' && <VpnStep request={request} />}
      {isHighRiskApproval(kind) && <p>{t.systemBox}</p>}
    </div>
  );
}

function rowsOf(
  request: LocalApprovalRequest,
  t: Spoken<typeof factWords>,
  rules: Spoken<typeof ruleWords>,
  language: Language,
): Row[] {
  const { target, impact, contentSummary, sandboxEvidence, openPaths, ssh, vpn } = request;
  const { siteGrantOffer, suggestedFolderSetting, reconcile } = request;
  const scope = request.taskScope ?? offeredTaskScope(request);
  const rule = rememberedRule(request);
  const rows: readonly (readonly [string, string | false | null | undefined])[] = [
    [t.target, target],
    [t.impact, impact],
    [t.content, contentSummary],
    [t.blocked, sandboxEvidence?.map(({ operation, target: of }) => `${operation} ${of}`).join('\n')],
    [t.reads, openPaths?.read.join('\n')],
    [t.writes, openPaths?.write.join('\n')],
    [t.morePaths, openPaths?.incomplete && '…'],
    [t.server, ssh && `${ssh.username}@${ssh.host}${ssh.port === 22 ? '' : `:${ssh.port}`}`],
    [t.fingerprint, ssh?.hostKeySha256],
    [t.serversFrom, ssh?.targetSource?.fileName],
    [t.keyFrom, ssh?.credentialSource?.fileName],
    [t.profile, vpn?.profile],
    [t.site, siteGrantOffer?.site],
    [t.onSite, siteGrantOffer && (browserCategoryText(siteGrantOffer.category)?.[language] ?? siteGrantOffer.category)],
    [t.hosts, suggestedFolderSetting?.hosts.join(', ')],
    [
      t.places,
      scope &&
        `${placesOf(scope, rules).join('\n')}\n${listed(
          scope.operations.map(it => rules[it]),
          language,
        )}`,
    ],
    [t.cutOff, reconcile?.files.map(({ path, verdict }) => labelled(path, rules[verdict], language)).join('\n')],
    [t.rule, rule && `${rules[rule.match.kind]} ${rule.match.pattern}`],
  ];
  return rows.flatMap(([label, value]) => (value ? [[label, value] as const] : []));
}

/** What would really happen, as the Runner has worked it out. */
function Review({ question: { request, round } }: { question: Question }) {
  const t = useWords(factWords);
  const language = useLanguage();
  const { approvalId: id, subject } = request;
  const { answer } = useAnswer(() => operationAnswer(localRunner.reviewApproval(id)), round);
  const review = answer?.review;
  const digest = review?.binding.bindingDigest;
  useEffect(() => {
    if (digest) approvals.change(id, { reviewDigest: digest });
  }, [id, digest]);
  if (!review) return null;
  const { object, destination, recoverable, recoverableNote } = review;
  const batch = nativeFileBatchFactsFromReview(review, request.batch?.calls);
  return (
    <>
      {object !== null && object !== subject && <code className="ApprovalFacts-subject">{object}</code>}
      {batch && (
        <>
          <p>{nativeFileBatchLines(batch, language)[0]}</p>
          <pre className="ApprovalFacts-list">
            {batch.items.map(item => fileBatchOperationText(item, language)).join('\n')}
          </pre>
        </>
      )}
      {destination && <p>{labelled(t.destination, destination, language)}</p>}
      {recoverable === 'not_recoverable' && <p>{t.noUndo}</p>}
      {recoverableNote && <p>{recoverableNote}</p>}
    </>
  );
}

function Secret({ question: { request, secret } }: { question: Question }) {
  const t = useWords(factWords);
  const { approvalId: id, ssh, vpn } = request;
  const secrets: Partial<Record<string, string>> = useWords(secretWords);
  const { prompt = null, echo = false } = ssh ?? vpn ?? {};
  const kind = ssh?.secretKind ?? vpn?.takeover ?? 'password';
  const Field = echo || kind === 'username' ? TextField : PasswordField;
  return (
    // No key sends it: the button does.
    <form onSubmit={event => event.preventDefault()}>
      <Field
        label={prompt ?? secrets[kind] ?? secrets['password']!}
        hint={t.onlyHere}
        value={secret}
        autoComplete="off"
        onValue={value => approvals.change(id, { secret: value })}
      />
    </form>
  );
}

/** Where the sign-in needs a page or a file instead of a word. */
function VpnStep({ request: { approvalId: id, vpn } }: { request: LocalApprovalRequest }) {
  const t = useWords(factWords);
  const opening = useAction(() => operationAnswer(localRunner.openVpnSignIn(id)));
  const picking = useAction(() => operationAnswer(localRunner.pickVpnProfile(id)));
  const step = { login_url: [opening, t.openSignIn], profile_path: [picking, t.pickProfile] } as const;
  const takeover = vpn?.takeover;
  if (takeover !== 'login_url' && takeover !== 'profile_path') return null;
  const [action, words] = step[takeover];
  return (
    <>
      <Button size="small" busy={action.isBusy} onClick={() => void action.run()}>
        {words}
      </Button>
      <Refused refusal={action.refusal}>{t.notDone}</Refused>
    </>
  );
}
