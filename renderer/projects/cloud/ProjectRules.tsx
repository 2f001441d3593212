import { useState } from 'react';
import {
  type ProjectRuleEntry,
  type ProjectRulesOperation,
  RULE_ENTRY_CHARS,
  readProjectRuleEntries,
  readProjectRulesPreview,
  readProjectRulesView,
} from '../../../core-adapter/projects/projectRulesContract.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, type Refusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import './ProjectRules.css';
import { cloudWords } from './cloudWords.ts';

async function asked<T>(
  operation: ProjectRulesOperation,
  read: (payload: unknown) => T | null | undefined,
): Promise<T | Refusal> {
  const answer = await api.core.projectRulesRequest(operation);
  const { status, error, payload } = answer;
  if (!answer.success) return { success: false, ...(status && { status }), ...(error && { error, code: error }) };
  return read(payload) ?? { success: false, code: 'answer_unreadable' };
}
const done = (payload: unknown) => payload ?? true;

/** What the assistant keeps to in a project. */
export function ProjectRules({ projectId }: { projectId: string }) {
  const t = useWords(cloudWords);
  const rules = useAnswer(() => asked({ op: 'rules', projectId }, readProjectRulesView), projectId);
  const entries = useAnswer(() => asked({ op: 'entries', projectId }, readProjectRuleEntries), projectId);
  const changing = useAction(async (operation: ProjectRulesOperation) => {
    const answer = await asked(operation, done);
    entries.again();
    rules.again();
    return answer;
  });
  // A Core without rules has no such page. Until it answers, nobody knows where they may be changed.
  if (!rules.answer && (!rules.refusal || rules.refusal.status === 404)) return null;
  const isOnDevice = rules.answer?.location === 'device';
  // Then the folder may hold others.
  const isAll = !isOnDevice || (entries.answer?.entries.length ?? 0) > 0;
  return (
    <Card title={t.rules} about={isOnDevice ? t.rulesOnDevice : t.rulesAbout}>
      <Answered of={entries}>
        {({ entries: list }) => (
          <>
            {list.length === 0 && isAll && <Nothing>{t.noRules}</Nothing>}
            {list.map((entry, at) => (
              <Entry
                key={entry.sha256 ?? at}
                entry={entry}
                isFixed={isOnDevice || changing.isBusy}
                onChange={(entrySha256, text) =>
                  changing.run(
                    text === null
                      ? { op: 'deleteEntry', projectId, entrySha256 }
                      : { op: 'editEntry', projectId, entrySha256, text },
                  )
                }
              />
            ))}
          </>
        )}
      </Answered>
      {!isOnDevice && (
        <NewRule
          isBusy={changing.isBusy}
          onAdd={async text => (await changing.run({ op: 'addEntry', projectId, text })) !== null}
        />
      )}
      <Refused refusal={changing.refusal}>{t.notSaved}</Refused>
      {rules.answer?.files?.map(({ path, layer, truncated }) => (
        <CardRow key={`${layer} ${path}`} label={path} about={truncated ? t.ruleFileCut : t.ruleFile}>
          {null}
        </CardRow>
      ))}
      {rules.answer?.skipped.map(({ path }) => (
        <CardRow key={`skipped ${path}`} label={path} about={t.ruleFileSkipped}>
          {null}
        </CardRow>
      ))}
      {rules.answer?.claudeMdWithoutAgentsImport && !isOnDevice && (
        <CardRow label={t.useAgents}>
          <Button
            size="small"
            busy={changing.isBusy}
            onClick={() => void changing.run({ op: 'addAgentsImport', projectId })}
          >
            {t.connect}
          </Button>
        </CardRow>
      )}
      {isAll && <Whole projectId={projectId} about={entries.answer} />}
    </Card>
  );
}

/** All rules in the order in which the assistant reads them. */
function Whole(of: WholeTextProps) {
  const t = useWords(cloudWords);
  const [isOpen, setOpen] = useState(false);
  return (
    <details className="ProjectRules-whole" onToggle={event => setOpen(event.currentTarget.open)}>
      <summary>{t.wholeRules}</summary>
      {isOpen && <WholeText {...of} />}
    </details>
  );
}

interface WholeTextProps {
  projectId: string;
  /** Other rules: another text. */
  about: unknown;
}

function WholeText({ projectId, about }: WholeTextProps) {
  const t = useWords(cloudWords);
  const whole = useAnswer(() => asked({ op: 'preview', projectId }, readProjectRulesPreview), about);
  return <Answered of={whole}>{({ text }) => (text ? <pre>{text}</pre> : <Nothing>{t.noRules}</Nothing>)}</Answered>;
}

interface EntryProps {
  entry: ProjectRuleEntry;
  isFixed: boolean;
  /** Null deletes it. */
  onChange(entrySha256: string, text: string | null): Promise<unknown>;
}

function Entry({ entry: { text, sha256, date }, isFixed, onChange }: EntryProps) {
  const t = useWords(cloudWords);
  const { cancel } = useWords(commonWords);
  const [typed, setTyped] = useState<string | null>(null);
  if (typed !== null && sha256 !== null) {
    return (
      <form
        className="ProjectRules-edit"
        onSubmit={async event => {
          event.preventDefault();
          if ((await onChange(sha256, typed)) !== null) setTyped(null);
        }}
      >
        <TextField label={t.rules} hideLabel value={typed} onValue={setTyped} maxLength={RULE_ENTRY_CHARS} />
        <Button type="submit" size="small" disabled={isFixed || typed.trim() === ''}>
          {t.save}
        </Button>
        <Button size="small" kind="quiet" onClick={() => setTyped(null)}>
          {cancel}
        </Button>
      </form>
    );
  }
  return (
    <CardRow label={text} about={date}>
      {sha256 !== null && (
        <span className="ProjectsPage-actions">
          <Button size="small" disabled={isFixed} onClick={() => setTyped(text)}>
            {t.change}
          </Button>
          <Button size="small" disabled={isFixed} onClick={() => void onChange(sha256, null)}>
            {t.forget}
          </Button>
        </span>
      )}
    </CardRow>
  );
}

function NewRule({ isBusy, onAdd }: { isBusy: boolean; onAdd(text: string): Promise<boolean> }) {
  const t = useWords(cloudWords);
  const [typed, setTyped] = useState('');
  return (
    <form
      className="ProjectRules-edit"
      onSubmit={async event => {
        event.preventDefault();
        if (await onAdd(typed)) setTyped('');
      }}
    >
      <TextField
        label={t.newRule}
        hideLabel
        placeholder={t.newRule}
        value={typed}
        onValue={setTyped}
        maxLength={RULE_ENTRY_CHARS}
      />
      <Button type="submit" size="small" busy={isBusy} disabled={typed.trim() === ''}>
        {t.addRule}
      </Button>
    </form>
  );
}
