import { Fragment, useState } from 'react';
import { flushSync } from 'react-dom';
import {
  type ProjectRuleEntry,
  type ProjectRulesOperation,
  RULE_ENTRY_CHARS,
  readProjectRuleEntries,
  readProjectRulesPreview,
  readProjectRulesView,
} from '../../../core-adapter/projects/projectRulesContract.ts';
import { coreErrorCode } from '../../../shared/coreErrorBody.ts';
import { map } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useTypedValue } from '../../page/typed/useTyped.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, isRefusal, type Refusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import './ProjectRules.css';
import { cloudWords } from './cloudWords.ts';

async function asked<T>(
  operation: ProjectRulesOperation,
  read: (payload: unknown) => T | null | undefined,
): Promise<T | Refusal> {
  const answer = await api.core.projectRulesRequest(operation);
  const { status, error, unclear, payload } = answer;
  if (!answer.success) {
    // What was asked for is refused here by a code alone, and by Core in its own words.
    const code = coreErrorCode(payload) ?? coreErrorCode({ error });
    return {
      success: false,
      ...(status && { status }),
      ...(error && { error }),
      ...(code && { code }),
      ...(unclear && { unclear }),
    };
  }
  return read(payload) ?? { success: false, code: 'answer_unreadable' };
}
const readRule = text(RULE_ENTRY_CHARS, 0);
const readEdits = map(text(128), readRule);
const done = (payload: unknown) => payload ?? true;

const isOf = (text: string) => (one: ProjectRuleEntry) => one.text.trim() === text.trim();
/** Whether the rules are by now as they were to become. */
function isChanged(operation: ProjectRulesOperation, now: readonly ProjectRuleEntry[]): boolean {
  if (operation.op === 'deleteEntry') return !now.some(({ sha256 }) => sha256 === operation.entrySha256);
  return 'text' in operation && now.some(isOf(operation.text));
}

/** What the assistant keeps to in a project. */
export function ProjectRules({ projectId }: { projectId: string }) {
  const t = useWords(cloudWords);
  const rules = useAnswer(() => asked({ op: 'rules', projectId }, readProjectRulesView), projectId);
  const entries = useAnswer(() => asked({ op: 'entries', projectId }, readProjectRuleEntries), projectId);
  const changing = useAction(
    async (operation: ProjectRulesOperation) => {
      const answer = await asked(operation, done);
      const [now] = await Promise.all([entries.again(), rules.again()]);
      return isRefusal(answer) ? answer : { now };
    },
    async operation => {
      if (operation.op === 'addAgentsImport') {
        const now = await rules.again();
        return now && !now.claudeMdWithoutAgentsImport && { now: null };
      }
      const now = await entries.again();
      return now && isChanged(operation, now.entries) && { now };
    },
  );
  /** What the person is writing, by the rule that they began with. */
  const [edits, setEdits] = useTypedValue(projectId, 'rule-edits', readEdits, {});
  /** The rule whose change was asked for here: its field takes the focus from the button, which is gone by then. */
  const [begun, setBegun] = useState<string | null>(null);
  const write = (rule: string, text: string | null) =>
    setEdits(({ [rule]: _, ...others }) => (text === null ? others : { ...others, [rule]: text }));
  /** An edit on its way: the list may have the new rule sooner than the edit belongs to it. */
  const [sent, setSent] = useState<{ rule: string; text: string } | null>(null);
  async function save(rule: string, operation: ProjectRulesOperation & { text: string }) {
    setSent({ rule, text: operation.text });
    const saved = await changing.run(operation);
    const { sha256 = null } = saved?.now?.entries.find(isOf(operation.text)) ?? {};
    // At once, so that who types on stays in the field.
    flushSync(() => {
      setSent(null);
      if (!saved) return;
      setBegun(now => (now === rule ? sha256 : now));
      setEdits(({ [rule]: typed, ...others }) =>
        // What was typed after the press goes on from what was saved.
        typed === undefined || typed === operation.text || sha256 === null ? others : { ...others, [sha256]: typed },
      );
    });
  }
  // A Core without rules has no such page. Until it answers, nobody knows where they may be changed.
  if (!rules.answer && (!rules.refusal || rules.refusal.status === 404)) return null;
  const isOnDevice = rules.answer?.location === 'device';
  const isFixed = isOnDevice || changing.isBusy;
  // Then the folder may hold others.
  const isAll = !isOnDevice || (entries.answer?.entries.length ?? 0) > 0;
  return (
    <Card title={t.rules} about={isOnDevice ? t.rulesOnDevice : t.rulesAbout}>
      <Answered of={entries}>
        {({ entries: list }) => (
          <>
            {list.length === 0 && isAll && <Nothing>{t.noRules}</Nothing>}
            {list.map((entry, at) => {
              const { text, sha256, date } = entry;
              const isSent = sent !== null && isOf(sent.text)(entry) && !list.some(one => one.sha256 === sent.rule);
              const rule = isSent ? sent.rule : sha256;
              return rule !== null && edits[rule] !== undefined ? (
                <EditRule
                  key={rule === begun ? 'begun' : rule}
                  typed={edits[rule]}
                  isBegun={rule === begun}
                  isBusy={changing.isBusy}
                  onType={typed => write(rule, typed)}
                  onSave={typed => void save(rule, { op: 'editEntry', projectId, entrySha256: rule, text: typed })}
                />
              ) : (
                <CardRow key={sha256 ?? at} label={text} about={date}>
                  {sha256 !== null && (
                    <span className="ProjectsPage-actions">
                      <Button
                        size="small"
                        disabled={isFixed}
                        onClick={() => {
                          setBegun(sha256);
                          write(sha256, text);
                        }}
                      >
                        {t.change}
                      </Button>
                      <Button
                        size="small"
                        disabled={isFixed}
                        onClick={() => void changing.run({ op: 'deleteEntry', projectId, entrySha256: sha256 })}
                      >
                        {t.forget}
                      </Button>
                    </span>
                  )}
                </CardRow>
              );
            })}
            {!changing.isBusy &&
              Object.entries(edits)
                .filter(([rule]) => !list.some(({ sha256 }) => sha256 === rule))
                .map(([rule, typed]) => (
                  <Fragment key={rule}>
                    <Notice kind="warning">{t.ruleChanged}</Notice>
                    <EditRule
                      typed={typed}
                      isBusy={false}
                      onType={next => write(rule, next)}
                      onSave={text => void save(rule, { op: 'addEntry', projectId, text })}
                    />
                  </Fragment>
                ))}
          </>
        )}
      </Answered>
      {!isOnDevice && (
        <NewRule
          projectId={projectId}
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

interface EditRuleProps {
  typed: string;
  isBegun?: boolean;
  isBusy: boolean;
  /** Null where they leave it as it is. */
  onType(typed: string | null): void;
  onSave(text: string): void;
}

function EditRule({ typed, isBegun = false, isBusy, onType, onSave }: EditRuleProps) {
  const t = useWords(cloudWords);
  const { cancel } = useWords(commonWords);
  return (
    <form
      className="ProjectRules-edit"
      onSubmit={event => {
        event.preventDefault();
        onSave(typed);
      }}
    >
      <TextField label={t.rules} value={typed} onValue={onType} maxLength={RULE_ENTRY_CHARS} autoFocus={isBegun} />
      <Button type="submit" size="small" busy={isBusy} disabled={typed.trim() === ''}>
        {t.save}
      </Button>
      <Button size="small" kind="quiet" onClick={() => onType(null)}>
        {cancel}
      </Button>
    </form>
  );
}

interface NewRuleProps {
  projectId: string;
  isBusy: boolean;
  onAdd(text: string): Promise<boolean>;
}

function NewRule({ projectId, isBusy, onAdd }: NewRuleProps) {
  const t = useWords(cloudWords);
  const [typed, setTyped] = useTypedValue(projectId, 'new-rule', readRule, '');
  return (
    <form
      className="ProjectRules-edit"
      onSubmit={async event => {
        event.preventDefault();
        if (await onAdd(typed)) setTyped(now => (now === typed ? '' : now));
      }}
    >
      <TextField label={t.newRule} value={typed} onValue={setTyped} maxLength={RULE_ENTRY_CHARS} />
      <Button type="submit" size="small" busy={isBusy} disabled={typed.trim() === ''}>
        {t.addRule}
      </Button>
    </form>
  );
}
