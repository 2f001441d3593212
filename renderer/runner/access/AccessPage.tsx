import {
  ASSISTANT_RUN_APP_TOOL_STEP_TITLES,
  appControlErrorText,
  appPreviewFailureText,
} from '../../../core-adapter/run-step-facts/appToolTexts.ts';
import type { AppAccessCall, AppAccessRun } from '../../../core-adapter/tasks/appAccess.ts';
import { Button } from '../../design/Button.tsx';
import { Section } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { hasRunner } from '../../page/hasRunner.ts';
import { operationAnswer } from '../../page/operation.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { route } from '../../state/stores.ts';
import { commonWords } from '../../words/common.ts';
import { whenOf } from '../../words/dates.ts';
import { type Spoken, useLanguage, useWords } from '../../words/useWords.ts';
import { accessWords, outcomeWords, targetWords } from './accessWords.ts';
import { KeptPictures } from './KeptPictures.tsx';

/** What the assistant did in this application: facts alone, never what it read or wrote. */
export function AccessPage() {
  const t = useWords(accessWords);
  const common = useWords(commonWords);
  const log = useAnswer(() => operationAnswer(api.localRunner.listAppAccess()));
  const retry = (
    <Button size="small" busy={log.isAsking} onClick={log.again}>
      {common.retry}
    </Button>
  );
  return (
    <>
      <Section about={t.about}>
        <Answered of={log}>
          {({ runs, local, cloud }) => (
            <>
              {hasRunner && local.state === 'failed' && (
                <Notice kind="warning" action={retry}>
                  {t.notLocal}
                </Notice>
              )}
              {cloud.state === 'failed' && (
                <Notice kind="warning" code={cloud.code} action={retry}>
                  {t.notCloud}
                </Notice>
              )}
              {runs.length === 0 && <Nothing>{t.none}</Nothing>}
            </>
          )}
        </Answered>
      </Section>
      {log.answer?.runs.map(run => (
        <Run key={run.runId} run={run} />
      ))}
      {log.answer?.cloud.truncated && <p>{t.truncated}</p>}
      <KeptPictures />
    </>
  );
}

function Run({ run: { folder, conversationId, calls } }: { run: AppAccessRun }) {
  const t = useWords(accessWords);
  return (
    <Section title={folder ?? t.elsewhere}>
      <Rows isWhole>
        {calls.toReversed().map(call => (
          <Call key={call.toolCallId} call={call} />
        ))}
        {conversationId && (
          <Row title={t.forChat}>
            <Button size="small" onClick={() => route.openChat(conversationId)}>
              {t.chat}
            </Button>
          </Row>
        )}
      </Rows>
    </Section>
  );
}

/** An id that somebody could read out. */
const SHORT = 12;

/** What a call was about, of the pairs in which it is noted. */
function targetIn(noted: string | null, t: Spoken<typeof targetWords>): string[] {
  return (noted ?? '').split(' · ').flatMap(pair => {
    const [key = '', ...rest] = pair.split('=');
    const value = rest.join('=');
    const isTelling = Object.hasOwn(t, key) && (key === 'path' || value.length <= SHORT);
    return isTelling && value !== '' ? [t[key as keyof typeof t](value)] : [];
  });
}

function Call({ call: { tool, target, at, outcome, resultCode, viaRelay } }: { call: AppAccessCall }) {
  const t = useWords(accessWords);
  const outcomes = useWords(outcomeWords);
  const targets = useWords(targetWords);
  const language = useLanguage();
  const problem = appControlErrorText(resultCode) ?? appPreviewFailureText(resultCode);
  const isOdd = outcome === 'failed' || outcome === 'interrupted';
  const when = at === null ? null : whenOf(new Date(at).toISOString(), language);
  return (
    <Row
      title={ASSISTANT_RUN_APP_TOOL_STEP_TITLES[tool][language]}
      about={[when, viaRelay && t.relayed, ...targetIn(target, targets), isOdd && (problem?.[language] ?? resultCode)]
        .filter(Boolean)
        .join(' · ')}
      end={outcomes[outcome]}
    />
  );
}
