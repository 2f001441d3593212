/** The repositories from which an agent hears of issues and requests, and what it makes of them. */
import { useState } from 'react';
import {
  readSourceDecisions,
  readWatchedSources,
  type WatchedSource,
} from '../../../core-adapter/knowledge/agentFacts.ts';
import { SOURCE_MODES } from '../../../core-adapter/knowledge/agentSpaces.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { Button } from '../../design/Button.tsx';
import { FormDialog } from '../../design/FormDialog.tsx';
import { GlobeIcon, PlusIcon } from '../../design/icons.tsx';
import { MenuItem } from '../../design/Menu.tsx';
import { Select } from '../../design/Select.tsx';
import { Switch } from '../../design/Switch.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { MoreMenu } from '../../page/MoreMenu.tsx';
import { openView } from '../../page/openView.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import '../parts/Knowledge.css';
import { askAgent, useMoment } from './area.ts';
import { areaWords } from './areaWords.ts';

export function AgentSources({ veskId }: { veskId: string }) {
  const t = useWords(areaWords);
  const asked = useAnswer(() => part(askAgent('space.sources', { veskId }), readWatchedSources), veskId);
  const [isOpen, setOpen] = useState(false);
  const [repository, setRepository] = useState('');
  const changing = useAction((source: object) => askAgent('space.updateSources', { veskId, sources: [source] }));
  const pausing = useAction((paused: boolean) => askAgent('space.pauseIntake', { veskId, paused }));
  // Missing where this Core has none. While Core is away, the lists above say so.
  if (!asked.answer) return null;
  const refusal = changing.refusal ?? pausing.refusal;
  const refused = (
    <Refused refusal={refusal} known={refusal?.status === 409 && t.changedElsewhere}>
      {t.notDone}
    </Refused>
  );
  const change = async (source: object) => {
    const done = await changing.run(source);
    asked.again();
    return done !== null;
  };
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.listens}</h2>
        <Button size="small" kind="quiet" icon={PlusIcon} onClick={() => setOpen(true)}>
          {t.addSource}
        </Button>
      </div>
      {!isOpen && refused}
      <Answered of={asked} lines={1}>
        {({ sources, intakePaused }) =>
          sources.length === 0 ? (
            <Nothing>{t.noSources}</Nothing>
          ) : (
            <ul className="Knowledge-list">
              {sources.map(one => (
                <SourceRow key={one.id} veskId={veskId} source={one} isBusy={changing.isBusy} onChange={change} />
              ))}
              <li>
                <div className="Knowledge-words">{t.paused}</div>
                <Switch
                  label={t.paused}
                  checked={intakePaused}
                  disabled={pausing.isBusy}
                  onChecked={on => void pausing.run(on).then(asked.again)}
                />
              </li>
            </ul>
          )
        }
      </Answered>
      {isOpen && (
        <FormDialog
          title={t.addSource}
          isWhole={/^[^/\s]+\/[^/\s]+$/.test(repository.trim())}
          isBusy={changing.isBusy}
          onClose={() => setOpen(false)}
          onSend={async () => {
            if (!(await change({ kind: 'github', repository: repository.trim(), mode: 'observe' }))) return;
            setRepository('');
            setOpen(false);
          }}
        >
          <TextField label={t.repository} value={repository} maxLength={140} onValue={setRepository} />
          {refused}
        </FormDialog>
      )}
    </section>
  );
}

interface RowProps {
  veskId: string;
  source: WatchedSource;
  isBusy: boolean;
  onChange(changes: object): Promise<boolean>;
}

function SourceRow({ veskId, source, isBusy, onChange }: RowProps) {
  const t = useWords(areaWords);
  const { id, revision: expectedRevision, repository, label, mode } = source;
  async function remove() {
    const message = t.sureToRemove(repository);
    if (await api.dialog.confirmChoice({ message, confirmLabel: t.remove, destructive: true })) {
      await onChange({ id, expectedRevision, removed: true });
    }
  }
  return (
    <li>
      <GlobeIcon />
      <div className="Knowledge-words">
        <p>{repository}</p>
        {label && <small>{label}</small>}
      </div>
      <Select
        label={t.mode}
        value={mode}
        options={SOURCE_MODES.map(value => ({ value, label: t[value] }))}
        disabled={isBusy}
        onValue={next => void onChange({ id, expectedRevision, mode: next })}
      />
      <MoreMenu of={repository}>
        <MenuItem onClick={() => openView('agentIntake', { veskId, sourceId: id })}>{t.decided}</MenuItem>
        <MenuItem onClick={() => void remove()}>{t.remove}</MenuItem>
      </MoreMenu>
    </li>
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
            <ul className="Knowledge-list">
              {decisions.map(({ words, outcome, why, at }, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: they have no names, and only come anew all together.
                <li key={index}>
                  <div className="Knowledge-words">
                    <p>{words}</p>
                    <small>{[outcome?.replaceAll('_', ' '), why, moment(at)].filter(Boolean).join(' · ')}</small>
                  </div>
                </li>
              ))}
            </ul>
          )
        }
      </Answered>
    </div>
  );
}
