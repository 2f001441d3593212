import { useState } from 'react';
import { parseKernelMcpNpmSpec } from '../../../core-adapter/mcp/managedInstall.ts';
import { kernelMcpRegistryPaths } from '../../../core-adapter/mcp/paths.ts';
import { readKernelMcpClientSupport } from '../../../core-adapter/mcp/registry.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Tabs } from '../../design/Tabs.tsx';
import { TextField } from '../../design/TextField.tsx';
import { codeOf } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { isUnclear, type Refusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { readKernel, useThisComputer } from '../catalog/catalog.ts';
import { startInField } from '../catalog/startInField.ts';
import { Install } from './Install.tsx';
import '../one/ConnectorBody.css';
import { addAndShow, type TypedConnector } from './adding.ts';
import { addWords } from './addWords.ts';

const VIEW = 'add-connector';
type Kind = 'web' | 'program' | 'package';

const EMPTY = { name: '', line: '', folder: '' };
type Typed = typeof EMPTY;
/** What was typed stays while somebody looks at the other kinds, and the name goes along. */
interface TypedProps {
  typed: Typed;
  onTyped(change: (now: Typed) => Typed): void;
}

/** For connectors that stand in no directory. */
export function AddBody() {
  const t = useWords(addWords);
  const [kind, setKind] = useState<Kind>('web');
  const [all, setAll] = useState<Readonly<Record<Kind, Typed>>>({ web: EMPTY, program: EMPTY, package: EMPTY });
  const form: TypedProps = {
    typed: all[kind],
    onTyped: change =>
      setAll(now => {
        const typed = change(now[kind]);
        const named = (one: Typed) => ({ ...one, name: typed.name });
        return { ...now, web: named(now.web), program: named(now.program), [kind]: typed };
      }),
  };
  const tabs = (['web', 'program', 'package'] as const).map(value => ({ value, label: t[value] }));
  return (
    <div className="ConnectorBody">
      <Tabs label={t.kind} value={kind} onValue={value => setKind(value)} tabs={tabs}>
        {kind === 'package' ? <Package {...form} /> : <Form key={kind} kind={kind} {...form} />}
      </Tabs>
    </div>
  );
}

function Form({ kind, typed, onTyped }: TypedProps & { kind: 'web' | 'program' }) {
  const t = useWords(addWords);
  const thisComputer = useThisComputer();
  const { name, line, folder } = typed;
  const change = (part: Partial<Typed>) => onTyped(now => ({ ...now, ...part }));
  const wanted: TypedConnector = kind === 'web' ? { kind, name, address: line } : { kind, name, command: line, folder };
  const adding = useAction(() => addAndShow(wanted, VIEW));
  const isMissing = kind === 'program' && thisComputer === null;
  return (
    <form
      className="ConnectorBody-form"
      ref={startInField}
      onSubmit={async event => {
        event.preventDefault();
        // The form stays for who went on meanwhile, such as to the next one.
        if (await adding.run()) onTyped(now => (now === typed ? EMPTY : now));
      }}
    >
      <TextField label={t.name} value={name} onValue={value => change({ name: value })} maxLength={120} />
      <TextField
        label={kind === 'web' ? t.address : t.command}
        value={line}
        onValue={value => change({ line: value })}
        spellCheck={false}
        hint={kind === 'web' ? t.addressHint : t.commandHint}
        placeholder={kind === 'web' ? 'https://' : undefined}
      />
      {kind === 'program' && (
        <TextField label={t.folder} value={folder} onValue={value => change({ folder: value })} spellCheck={false} />
      )}
      {isMissing && <Notice kind="warning">{t.noComputer}</Notice>}
      <NotAdded refusal={adding.refusal} />
      <Button
        kind="primary"
        type="submit"
        busy={adding.isBusy}
        disabled={name.trim() === '' || line.trim() === '' || isMissing}
      >
        {t.add}
      </Button>
      <p>{t.next}</p>
      {kind === 'web' && <Support />}
    </form>
  );
}

/** Which connectors can be used at all, for who has to ask the service. */
function Support() {
  const t = useWords(addWords);
  const language = useLanguage();
  const { answer } = useAnswer(() => readKernel(kernelMcpRegistryPaths.clientSupport(), readKernelMcpClientSupport));
  if (!answer) return null;
  return <small>{answer.text[language] ?? t.versions(answer.rows.map(({ version }) => version).join(', '))}</small>;
}

function Package({ typed: { line }, onTyped }: TypedProps) {
  const t = useWords(addWords);
  const npm = parseKernelMcpNpmSpec(line);
  return (
    <div className="ConnectorBody-form" ref={startInField}>
      <TextField
        label={t.spec}
        value={line}
        onValue={value => onTyped(now => ({ ...now, line: value }))}
        spellCheck={false}
        hint={t.specHint}
        error={line !== '' && !npm ? t.specWrong : null}
      />
      <Install source={npm ? { npm } : null} variables={[]} from={VIEW} />
    </div>
  );
}

/** Why a connector was not added, and how to mend it. */
export function NotAdded({ refusal }: { refusal: Refusal | null }) {
  const t = useWords(addWords);
  const common = useWords(commonWords);
  if (!refusal) return null;
  const known = refusal.code && Object.hasOwn(addWords, refusal.code) ? t[refusal.code as 'url_invalid'] : null;
  return (
    <Notice kind="error" code={known ? null : codeOf(refusal)}>
      {known ?? (isUnclear(refusal) ? common.unclear : t.notAdded)}
    </Notice>
  );
}
