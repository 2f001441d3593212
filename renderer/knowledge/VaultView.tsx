/** What VeskBrell reads in a folder of notes, and what it writes there. */
import { Fragment, useEffect } from 'react';
import { from, ifReads, or, type Read, readable, record } from '../../shared/reading/read.ts';
import { bool, text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Switch } from '../design/Switch.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { isGone, part, useAction } from '../page/answers.ts';
import { openView } from '../page/openView.ts';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useChanges } from '../page/useChanges.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import './parts/Knowledge.css';
import { vaults } from './stores.ts';
import { type VaultStep, vaultResult } from './vaultList.ts';
import { vaultWords } from './vaultWords.ts';

const { knowledgeVault } = api;

const write = record({
  writeId: text(200),
  path: text(1_024),
  outcome: or(text(64), 'written'),
  at: ifReads(from(['at', 'createdAt'], text(40))),
  revertible: or(bool, false),
});
const readWriteBack = record({
  writeBack: record({ enabled: bool, memoryMirror: or(bool, false) }),
  writes: or(readable(write), []),
}); // assumed
const NO_STEPS: readonly VaultStep[] = [];

const useTime = () => {
  const language = useLanguage();
  return (at: string | number) => new Date(at).toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' });
};

export function VaultView({ of }: ViewProps) {
  const t = useWords(vaultWords);
  const sourceId = String(of);
  const veskId = useStore(vaults, held => held.list?.find(one => one.sourceId === sourceId)?.veskId);
  const steps = useStore(vaults, held => held.steps.get(sourceId) ?? NO_STEPS);
  // What was written is in Core's list.
  const wroteAt = steps.find(({ kind }) => kind === 'vault.write' || kind === 'vault.revert')?.id ?? 0;
  // Each of them has an end, also one that found the note changed and left it alone.
  const undoneAt = steps.find(({ kind }) => kind === 'vault.revert')?.id ?? 0;
  const asked = useAnswer(() => part(vaultResult(knowledgeVault.writeBack(sourceId)), readWriteBack), sourceId);
  const { again } = asked;
  const reads = steps.filter(({ kind }) => kind === 'vault.enumerate' || kind === 'vault.read_batch');
  useEffect(() => void (wroteAt > 0 && again()), [wroteAt, again]);
  const setting = useChanges(
    { answer: asked.answer?.writeBack ?? null, again: async () => (await again())?.writeBack ?? null },
    async (part, whole) => {
      // Core always wants to hear of the first of the two.
      const next = await whole();
      return isRefusal(next)
        ? next
        : vaultResult(knowledgeVault.setWriteBack(sourceId, { enabled: next.enabled, ...part }));
    },
  );
  // This Core writes no notes.
  const isAbsent = asked.answer === null && asked.refusal?.code === 'vault_write_back_unavailable';
  return (
    <div className="VaultView">
      {!isAbsent && (
        <Answered of={asked}>
          {({ writeBack, writes }) => {
            const { enabled, memoryMirror } = setting.shown ?? writeBack;
            return (
              <>
                <Card title={t.writing}>
                  <CardRow label={t.writeBack} about={t.writeBackAbout}>
                    <Switch
                      label={t.writeBack}
                      checked={enabled}
                      onChecked={on => void setting.change({ enabled: on })}
                    />
                  </CardRow>
                  {enabled && (
                    <CardRow label={t.mirror}>
                      <Switch
                        label={t.mirror}
                        checked={memoryMirror}
                        onChecked={on => void setting.change({ memoryMirror: on })}
                      />
                    </CardRow>
                  )}
                </Card>
                <Refused refusal={setting.refusal}>{t.notDone}</Refused>
                <section>
                  <h2>{t.written}</h2>
                  {writes.length === 0 ? (
                    <Nothing>{t.nothingWritten}</Nothing>
                  ) : (
                    <Rows isWhole>
                      {writes.map(one => (
                        <Written
                          key={`${one.writeId} ${undoneAt}`}
                          sourceId={sourceId}
                          write={one}
                          again={async () => (await again())?.writes ?? null}
                        />
                      ))}
                    </Rows>
                  )}
                </section>
              </>
            );
          }}
        </Answered>
      )}
      <section>
        <h2>{t.read}</h2>
        {reads.length === 0 ? (
          <Nothing>{t.nothingRead}</Nothing>
        ) : (
          <Rows isWhole>
            {reads.map(step => (
              <Step key={step.id} step={step} veskId={veskId} />
            ))}
          </Rows>
        )}
      </section>
    </div>
  );
}

type Write = Read<typeof write>;

interface WrittenProps {
  sourceId: string;
  write: Write;
  again(): Promise<readonly Write[] | null>;
}

function Written({ sourceId, write: one, again }: WrittenProps) {
  const t = useWords(vaultWords);
  const time = useTime();
  const { writeId, path, outcome, at, revertible } = one;
  const undoing = useAction(
    () => vaultResult(knowledgeVault.revertWrite(sourceId, writeId)),
    // It goes to this computer first, and until it is done Core may offer it still.
    async () => (await isGone(again, one => one.writeId === writeId && one.revertible)) || undefined,
  );
  const state = outcome === 'written' ? null : (t[outcome as 'waiting' | 'conflict' | 'failed'] ?? outcome);
  return (
    <Row
      title={path}
      about={[at && time(at), state].filter(Boolean).join(' · ')}
      isTrouble={outcome === 'conflict' || outcome === 'failed'}
      below={<Refused refusal={undoing.refusal}>{t.notDone}</Refused>}
    >
      {revertible && (
        <Button
          size="small"
          busy={undoing.isBusy}
          disabled={undoing.answer !== null}
          onClick={() => void undoing.run()}
        >
          {undoing.answer !== null ? t.undoing : t.undo}
        </Button>
      )}
    </Row>
  );
}

function Step({ step, veskId }: { step: VaultStep; veskId: string | undefined }) {
  const { kind, at, paths, failureCode } = step;
  const t = useWords(vaultWords);
  const time = useTime();
  return (
    <Row
      title={kind === 'vault.enumerate' ? t.listed : t.sent(paths.length)}
      about={
        <>
          {paths.length > 0 && (
            <span className="Row-line">
              {paths.map((path, at) => (
                <Fragment key={path}>
                  {at > 0 && ' · '}
                  <button
                    type="button"
                    className="Knowledge-link"
                    onClick={() => openView('source', { title: path, filePath: path, ...(veskId && { veskId }) })}
                  >
                    {path}
                  </button>
                </Fragment>
              ))}
            </span>
          )}
          <span className="Row-line" data-trouble={failureCode === null ? undefined : ''}>
            {[time(at), failureCode !== null && t.notDone].filter(Boolean).join(' · ')}
          </span>
        </>
      }
    />
  );
}
