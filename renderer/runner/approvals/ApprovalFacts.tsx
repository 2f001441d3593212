import { type ReactNode, useEffect, useState } from 'react';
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
import { quoted } from '../../../shared/shownText.ts';
import { browser } from '../../browser/browserStore.ts';
import { Button } from '../../design/Button.tsx';
import { PasswordField } from '../../design/PasswordField.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import { coreQuote } from '../../page/saidByCore.ts';
import type { Ask } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import type { Language } from '../../state/settings.ts';
import { frameWords } from '../../words/frame.ts';
import { labelled } from '../../words/joined.ts';
import { type Spoken, useLanguage, useText, useWords } from '../../words/useWords.ts';
import { folders } from '../folders/chooseFolder.ts';
import { networkWords } from '../folders/folderWords.ts';
import { isTyped, type Question } from './approvalAsks.ts';
import { approvals } from './approvals.ts';
import { actWords, factWords, ruleWords, scopeText, secretWords } from './approvalWords.ts';
import './ApprovalFacts.css';

const { localRunner } = api;

/** All that is known of what would happen, and what has to be ticked or typed before. */
export function ApprovalFacts({ ask: { id, choices } }: { ask: Ask }) {
  const question = useStore(approvals, held => held.byId.get(id));
  return question ? <Facts question={question} choices={choices} /> : null;
}

type Row = readonly [label: string, value: ReactNode];

function Rows({ rows }: { rows: readonly Row[] }) {
  if (rows.length === 0) return null;
  return (
    <dl>
      {rows.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

function Facts({ question, choices }: { question: Question; choices: Ask['choices'] }) {
  const t = useWords(factWords);
  const say = useText();
  const rules = useWords(ruleWords);
  const { allowMore } = useWords(frameWords);
  const language = useLanguage();
  const networks: Partial<Record<string, string>> = useWords(networkWords);
  const { request, isAcknowledged, tabId } = question;
  const { approvalId: id, kind, subject, rootId, origin, reconcile, effectiveNetwork: network } = request;
  const isInBrowser = kind === 'browser_action';
  const page = useStore(browser, ({ tabs }) => tabs.find(one => one.tabId === tabId));
  const known = useStore(folders, held => held.list);
  const { answer } = useAnswer(() => localRunner.listBindings());
  const folder = (answer ?? known)?.find(one => one.rootId === rootId);
  // What a page calls itself is its own claim.
  const claim = page && <bdi className="ApprovalFacts-title">{page.title ? quoted(page.title) : page.host}</bdi>;
  const step = <bdi lang={coreQuote(subject, language) && 'en'}>{quoted(subject)}</bdi>;
  const wider = choices.flatMap(({ verb, rule = '' }) =>
    rule ? [labelled(say(verb), say(rule).replaceAll('\n', ' · '), language)] : [],
  );
  const rows: Row[] = [
    ...(claim ? [[t.page, claim] as const] : []),
    ...(isInBrowser && subject ? [[t.step, step] as const] : []),
    ...effectOf(request, t, language),
    ...(folder ? [[t.folder, folder.displayPath] as const] : []),
    ...(network ? [[t.network, networks[network] ?? network] as const] : []),
    ...rowsOf(request, t, rules, language),
    ...(wider.length > 0 ? [[allowMore, wider.join('\n')] as const] : []),
  ];
  return (
    <div className="ApprovalFacts">
      {subject && !isInBrowser && <code className="ApprovalFacts-subject">{subject}</code>}
      {isHighRiskApproval(kind) && <Review question={question} />}
      <Rows rows={rows} />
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

/** What comes of a yes: what is always so, and what the Runner adds to it. */
function effectOf({ kind, category, impact }: LocalApprovalRequest, t: Spoken<typeof factWords>, language: Language) {
  const act = kind === 'command' ? kind : category;
  const effects = [act && actWords[act].effect?.[language], impact].filter(Boolean);
  return effects.length > 0 ? [[t.impact, effects.join('\n')] as const] : [];
}

function rowsOf(
  request: LocalApprovalRequest,
  t: Spoken<typeof factWords>,
  rules: Spoken<typeof ruleWords>,
  language: Language,
): Row[] {
  const { target, contentSummary, sandboxEvidence, openPaths, ssh, vpn } = request;
  const { taskScope, reconcile } = request;
  const rows: readonly (readonly [string, string | false | null | undefined])[] = [
    [t.target, target],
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
    [t.places, taskScope && scopeText(taskScope, language)],
    [t.cutOff, reconcile?.files.map(({ path, verdict }) => labelled(path, rules[verdict], language)).join('\n')],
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
  const isShown = echo || kind === 'username';
  const Field = isShown ? TextField : PasswordField;
  const [isEntered, setEntered] = useState(false);
  return (
    // No key sends it: the button does.
    <form
      onSubmit={event => {
        event.preventDefault();
        setEntered(secret !== '');
      }}
    >
      <Field
        label={prompt ?? secrets[kind] ?? secrets['password']!}
        hint={t.onlyHere}
        error={isEntered ? t.notSentYet : null}
        value={secret}
        autoComplete="off"
        data-secret={isShown ? 'shown' : 'hidden'}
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
