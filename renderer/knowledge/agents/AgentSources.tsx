/** The repositories from which an agent hears of issues and requests, and what it makes of them. */
import { useState } from 'react';
import {
  readSourceDecisions,
  readWatchedSources,
  type WatchedSource,
} from '../../../core-adapter/knowledge/agentFacts.ts';
import { SOURCE_MODES } from '../../../core-adapter/knowledge/agentSpaces.ts';
import { isRecord, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { FormDialog } from '../../design/FormDialog.tsx';
import { GlobeIcon, PlusIcon } from '../../design/icons.tsx';
import { MenuItem } from '../../design/Menu.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Select } from '../../design/Select.tsx';
import { Switch } from '../../design/Switch.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Answered, isOutdated, Nothing, Refused } from '../../page/Answered.tsx';
import { isGone, isSo, part, useAction } from '../../page/answers.ts';
import { MoreMenu } from '../../page/MoreMenu.tsx';
import { openView } from '../../page/openView.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useFields } from '../../page/typed/useFields.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useChanges } from '../../page/useChanges.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import '../parts/Knowledge.css';
import { askAgent, useMoment } from './area.ts';
import { areaWords } from './areaWords.ts';

export function AgentSources({ veskId }: { veskId: string }) {
  const t = useWords(areaWords);
  const asked = useAnswer(() => part(askAgent('space.sources', { veskId }), readWatchedSources), veskId);
  const [isOpen, setOpen] = useState(false);
  const pausing = useChanges(asked, ({ intakePaused }) =>
    askAgent('space.pauseIntake', { veskId, paused: intakePaused }),
  );
  // Missing where this Core has none. While Core is away, the lists above say so.
  if (!pausing.shown) return null;
  const { intakePaused } = pausing.shown;
  const again = async () => (await asked.again())?.sources ?? null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.listens}</h2>
        <Button size="small" kind="quiet" icon={PlusIcon} onClick={() => setOpen(true)}>
          {t.addSource}
        </Button>
      </div>
      <Refused refusal={pausing.refusal}>{t.notDone}</Refused>
      <Answered of={asked} lines={1}>
        {({ sources }) =>
          sources.length === 0 ? (
            <Nothing>{t.noSources}</Nothing>
          ) : (
            <Rows isWhole>
              {sources.map(one => (
                <SourceRow key={one.id} veskId={veskId} source={one} again={again} />
              ))}
              <Row title={t.paused}>
                <Switch
                  label={t.paused}
                  checked={intakePaused}
                  onChecked={on => void pausing.change({ intakePaused: on })}
                />
              </Row>
            </Rows>
          )
        }
      </Answered>
      {isOpen && <SourceDialog veskId={veskId} again={again} onClose={() => setOpen(false)} />}
    </section>
  );
}

const changeSource = (veskId: string, source: object) => askAgent('space.updateSources', { veskId, sources: [source] });

interface DialogProps {
  veskId: string;
  again(): Promise<readonly WatchedSource[] | null>;
  onClose(): void;
}

const readFields = record({ repository: text(140, 0) });

function SourceDialog({ veskId, again, onClose }: DialogProps) {
  const t = useWords(areaWords);
  const { fields, change, forget, send, saved } = useFields('repository', veskId, readFields, () => ({
    repository: '',
  }));
  const repository = fields.repository.trim();
  const adding = useAction(
    (repository: string) => changeSource(veskId, { kind: 'github', repository, mode: 'observe' }),
    repository => isSo(again, all => all.some(one => one.repository === repository)),
    again,
  );
  async function add() {
    if ((await send(repository, () => adding.run(repository))) && saved(fields)) onClose();
  }
  return (
    <FormDialog
      title={t.addSource}
      isWhole={/^[^/\s]+\/[^/\s]+$/.test(repository)}
      onClose={() => {
        onClose();
        forget();
      }}
      onSend={add}
    >
      <TextField
        label={t.repository}
        value={fields.repository}
        maxLength={140}
        onValue={value => change({ repository: value })}
      />
      <Refused refusal={adding.refusal}>{t.notDone}</Refused>
    </FormDialog>
  );
}

interface RowProps {
  veskId: string;
  source: WatchedSource;
  again(): Promise<readonly WatchedSource[] | null>;
}

function SourceRow({ veskId, source, again }: RowProps) {
  const t = useWords(areaWords);
  const { id, revision, repository, label } = source;
  const now = async () => (await again())?.find(one => one.id === id) ?? null;
  const changing = useChanges({ answer: source, again: now }, async ({ mode }, whole) => {
    // Each change has a revision of its own.
    const next = await whole();
    return isRefusal(next) ? next : changeSource(veskId, { id, expectedRevision: next.revision, mode });
  });
  const removing = useAction(
    () => changeSource(veskId, { id, expectedRevision: revision, removed: true }),
    () => isGone(again, one => one.id === id),
    again,
  );
  const refusal = changing.refusal ?? removing.refusal;
  const { mode } = changing.shown ?? source;
  const modes = SOURCE_MODES.map(value => ({ value, label: t[value] }));
  async function remove() {
    const message = t.sureToRemove(repository);
    if (!(await api.dialog.confirmChoice({ message, confirmLabel: t.remove, destructive: true }))) return;
    await removing.run();
  }
  return (
    <Row
      isBusy={removing.isBusy}
      icon={GlobeIcon}
      title={repository}
      about={label}
      below={
        <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
          {t.notDone}
        </Refused>
      }
    >
      <Select
        label={t.mode}
        value={mode ?? ''}
        options={[...(mode ? [] : [{ value: '' as const, label: '–' }]), ...modes]}
        onValue={next => next && void changing.change({ mode: next })}
      />
      <MoreMenu of={repository}>
        <MenuItem onClick={() => openView('agentIntake', { veskId, sourceId: id })}>{t.decided}</MenuItem>
        <MenuItem onClick={() => void remove()}>{t.remove}</MenuItem>
      </MoreMenu>
    </Row>
  );
}

/** What came in from one repository, and what the agent made of it. */
export function IntakeView({ of }: ViewProps) {
  const t = useWords(areaWords);
  const moment = useMoment();
  const { veskId, sourceId } = isRecord(of) ? of : {};
  const asked = useAnswer(
    () => part(askAgent('space.sourceDecisions', { veskId, sourceId, limit: 100 }), readSourceDecisions),
    `${veskId} ${sourceId}`,
  );
  const judging = useAction(() => askAgent('space.reevaluate', { veskId, sourceId }));
  return (
    <div className="VaultView">
      <div>
        <Button size="small" busy={judging.isBusy} onClick={() => void judging.run().then(asked.again)}>
          {t.again}
        </Button>
        <Refused refusal={judging.refusal}>{t.notDone}</Refused>
      </div>
      <Answered of={asked}>
        {({ decisions }) =>
          decisions.length === 0 ? (
            <Nothing>{t.noneDecided}</Nothing>
          ) : (
            <Rows isWhole>
              {decisions.map(({ words, outcome, why, at }, index) => (
                <Row
                  // biome-ignore lint/suspicious/noArrayIndexKey: they have no names, and only come anew all together.
                  key={index}
                  title={words}
                  about={[outcome?.replaceAll('_', ' '), why, moment(at)].filter(Boolean).join(' · ')}
                />
              ))}
            </Rows>
          )
        }
      </Answered>
    </div>
  );
}
