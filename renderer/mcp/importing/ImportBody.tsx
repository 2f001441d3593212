import { Fragment, useEffect, useState } from 'react';
import type {
  ImportSelection,
  KernelMcpImportCandidate,
  KernelMcpImportCandidates,
} from '../../../core-adapter/mcp/importCandidates.ts';
import { MCP_IMPORT_SELECTIONS_MAX } from '../../../core-contracts/mcp/kernelBodies.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { dropView } from '../../page/openView.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { sentences } from '../../words/sentences.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { addWords } from '../adding/addWords.ts';
import { Install } from '../adding/Install.tsx';
import { useConnectors } from '../catalog/catalog.ts';
import { connectorsWords } from '../catalog/connectorsWords.ts';
import '../one/ConnectorBody.css';
import { type Folder, fileOf } from '../catalog/fileOf.ts';
import { KeyField } from '../one/Keys.tsx';
import { lookAtSignIns, useSignIns } from '../signing/signIns.ts';
import { type Imported, isNew, lookForImports, takeOver } from './importing.ts';
import { importWords } from './importWords.ts';

type Choice = Required<Pick<ImportSelection, 'scope' | 'executionSite' | 'credentials'>>;

/** What other programs of this computer use, to be taken over. */
export function ImportBody() {
  const t = useWords(importWords);
  const found = useAnswer(lookForImports);
  const [imported, setImported] = useState<Imported | null>(null);
  return (
    <div className="ConnectorBody">
      {imported ? (
        <Result imported={imported} />
      ) : (
        <>
          <p>{t.about}</p>
          <Answered of={found} lines={4}>
            {answer => <Candidates found={answer} onImported={setImported} />}
          </Answered>
        </>
      )}
    </div>
  );
}

interface CandidatesProps {
  found: KernelMcpImportCandidates;
  onImported(imported: Imported): void;
}

type Store = Choice['credentials'][string];

const siteOf = (
  { defaultExecutionSite: site }: KernelMcpImportCandidate,
  { executionSite }: Pick<Choice, 'executionSite'>,
) => (executionSite !== 'default' ? executionSite : site?.kind === 'cloud_isolated' ? 'cloud' : 'runner');

/** Where its keys can lie. Nobody in the cloud reads a keychain, and not every computer has one. */
const storesFor = (site: 'runner' | 'cloud', hasKeychain: boolean): readonly Store[] =>
  site === 'runner' && hasKeychain ? ['keychain', 'core', 'skip'] : ['core', 'skip'];

/** Where it belongs by what it needs: a program and its keys stay here. */
function firstChoice(draft: KernelMcpImportCandidate, hasKeychain: boolean): Choice {
  const executionSite = 'default';
  const [first = 'core'] = storesFor(siteOf(draft, { executionSite }), hasKeychain);
  return {
    scope: { kind: 'user' },
    executionSite,
    credentials: Object.fromEntries(draft.credentials.map(({ candidateId }) => [candidateId, first])),
  };
}

function Candidates({ found, onImported }: CandidatesProps) {
  const t = useWords(importWords);
  const common = useWords(connectorsWords);
  const language = useLanguage();
  useEffect(() => void lookAtSignIns(), []);
  const folders = useAnswer(() => api.localRunner.listBindings()).answer ?? [];
  const [choices, setChoices] = useState<Readonly<Record<string, Choice>>>({});
  const { candidates, sources, unreadable } = found;
  const taking = useAction(async () => {
    const selections = Object.entries(choices).map(([draftId, choice]) => ({
      draftId,
      ...choice,
      replace: candidates.some(one => one.draftId === draftId && one.existing !== null),
    }));
    return takeOver(found, selections);
  });
  const count = Object.keys(choices).length;
  const unbound = sources.reduce((sum, { unboundLocalEntries }) => sum + unboundLocalEntries, 0);
  return (
    <>
      {candidates.length === 0 && <p>{t.none}</p>}
      {candidates.length > 0 && (
        <ul className="ConnectorTools">
          {candidates.map(draft => (
            <li key={draft.draftId} data-tall="">
              <Candidate
                draft={draft}
                file={fileOf(draft.source.label, folders)}
                folder={folders.find(({ rootId }) => rootId === draft.bindingId)}
                choice={choices[draft.draftId] ?? null}
                onChoice={choice => {
                  const { [draft.draftId]: _, ...others } = choices;
                  setChoices(choice ? { ...others, [draft.draftId]: choice } : others);
                }}
              />
            </li>
          ))}
        </ul>
      )}
      {sources
        .filter(({ status }) => status !== 'ok')
        .map(({ sourceId, label, errorLine }) => (
          <small key={sourceId}>
            {sentences([t.broken(fileOf(label, folders)), errorLine !== null && t.line(errorLine)], { language })}
          </small>
        ))}
      {unbound > 0 && <small>{t.unbound(unbound)}</small>}
      {unreadable > 0 && <small>{t.hidden(unreadable)}</small>}
      <Refused refusal={taking.refusal}>{t.notTaken}</Refused>
      {count > MCP_IMPORT_SELECTIONS_MAX && <Notice kind="warning">{common.atMost(MCP_IMPORT_SELECTIONS_MAX)}</Notice>}
      {candidates.some(isNew) && (
        <div className="ConnectorBody-buttons">
          <Button
            kind="primary"
            busy={taking.isBusy}
            disabled={count === 0 || count > MCP_IMPORT_SELECTIONS_MAX}
            onClick={async () => {
              const imported = await taking.run();
              if (imported) onImported(imported);
            }}
          >
            {t.take(count)}
          </Button>
        </div>
      )}
    </>
  );
}

interface CandidateProps {
  draft: KernelMcpImportCandidate;
  /** Where it was found, as the person knows it. */
  file: string;
  /** That brings it along. */
  folder: Folder | undefined;
  choice: Choice | null;
  onChoice(choice: Choice | null): void;
}

function Candidate({ draft, file, folder, choice, onChoice }: CandidateProps) {
  const t = useWords(importWords);
  const { name, existing, proposedConfig, enabledInSource, siteChoices, credentials } = draft;
  const why = useWords(addWords);
  const hasKeychain = useSignIns()?.available ?? true;
  const code = draft.notImportable ?? '';
  const isOffered = isNew(draft);
  const state = !proposedConfig
    ? Object.hasOwn(addWords, code)
      ? String(why[code as 'url_invalid'])
      : t.notPossible
    : existing?.state === 'same'
      ? t.there
      : existing
        ? t.changedSince
        : enabledInSource
          ? null
          : t.switchedOff;
  const trust = draft.source.codexTrust === 'untrusted' ? t.untrusted : null;
  const open = [...draft.unsupportedFields, ...draft.warnings.map(({ field, code: warning }) => field || warning)];
  const [isInstalling, setInstalling] = useState(false);
  return (
    <>
      <label>
        <input
          type="checkbox"
          checked={choice !== null}
          disabled={!isOffered}
          onChange={event => onChoice(event.target.checked ? firstChoice(draft, hasKeychain) : null)}
        />
        <span>
          {onOneLine(name)}
          <small>
            {onOneLine([draft.commandLine ?? draft.url, t.from(file), trust, state].filter(Boolean).join(' · '))}
          </small>
          {open.length > 0 && <small>{t.lookAt(onOneLine([...new Set(open)].join(', ')))}</small>}
        </span>
      </label>
      {draft.managedInstallOffer && !existing && !choice && (
        <div className="ImportChoice">
          {isInstalling ? (
            <Install source={{ importDraft: { draftId: draft.draftId } }} variables={[]} from="import-connectors" />
          ) : (
            <Button kind="quiet" size="small" onClick={() => setInstalling(true)}>
              {t.install}
            </Button>
          )}
        </div>
      )}
      {choice && (
        <div className="ImportChoice">
          {siteChoices.length > 1 && (
            <Line label={t.where}>
              <Select
                label={t.where}
                value={siteOf(draft, choice)}
                options={(['runner', 'cloud'] as const).map(value => ({ value, label: t[value] }))}
                onValue={executionSite => {
                  const stores = storesFor(executionSite, hasKeychain);
                  const credentials = Object.entries(choice.credentials).map(
                    ([key, store]) => [key, stores.includes(store) ? store : 'core'] as const,
                  );
                  onChoice({ ...choice, executionSite, credentials: Object.fromEntries(credentials) });
                }}
              />
            </Line>
          )}
          {folder && <Scope folder={folder} scope={choice.scope} onScope={scope => onChoice({ ...choice, scope })} />}
          {credentials.map(({ candidateId, target }) => (
            <Line key={candidateId} label={t.keyOf(target.name)}>
              <Select
                label={t.keyOf(target.name)}
                value={choice.credentials[candidateId] ?? 'skip'}
                options={storesFor(siteOf(draft, choice), hasKeychain).map(value => ({ value, label: t[value] }))}
                onValue={store => onChoice({ ...choice, credentials: { ...choice.credentials, [candidateId]: store } })}
              />
            </Line>
          ))}
        </div>
      )}
    </>
  );
}

const Line = ({ label, children }: { label: string; children: React.ReactNode }) => (
  <div className="ConnectorBody-line">
    <span>{label}</span>
    {children}
  </div>
);

interface ScopeProps {
  folder: Folder;
  scope: Choice['scope'];
  onScope(scope: Choice['scope']): void;
}

/** One that a folder brings along may serve its project alone. */
function Scope({ folder: { projectId, displayPath }, scope, onScope }: ScopeProps) {
  const t = useWords(importWords);
  if (!projectId) return null;
  const options = [
    { value: 'user', label: t.everything },
    { value: 'project', label: t.onlyIn(displayPath) },
  ] as const;
  return (
    <Line label={t.scope}>
      <Select
        label={t.scope}
        value={scope.kind}
        options={options}
        onValue={kind => onScope(kind === 'user' ? { kind } : { kind: 'project', projectId })}
      />
    </Line>
  );
}

function Result({ imported: { count, refused, missing: all } }: { imported: Imported }) {
  const t = useWords(importWords);
  const { answer, refusal } = useConnectors();
  // One that was removed meanwhile wants nothing any more.
  const isThere = ({ endpointId }: Imported['missing'][number]) =>
    !answer || refusal || answer.list.some(({ entry }) => entry?.endpointId === endpointId);
  const missing = all.filter(isThere);
  return (
    <>
      {count > 0 && <Notice kind="good">{t.done(count)}</Notice>}
      {refused.map(name => (
        <Notice key={name} kind="warning">
          {t.refused(name)}
        </Notice>
      ))}
      {missing.length > 0 && (
        <section>
          <p>{t.missing}</p>
          {missing.map(({ name, endpointId, task }, at) => (
            <Fragment key={`${endpointId} ${task.ref}`}>
              {missing[at - 1]?.endpointId !== endpointId && <h3>{name}</h3>}
              <KeyField endpointId={endpointId} credential={{ ...task, configured: false }} />
            </Fragment>
          ))}
        </section>
      )}
      <div className="ConnectorBody-buttons">
        <Button onClick={() => dropView('import-connectors', null)}>{t.show}</Button>
      </div>
    </>
  );
}
