import { useState } from 'react';
import {
  buildKernelMcpInstallPlanRequest,
  buildKernelMcpInstallRequest,
  type KernelMcpInstallPlan,
  kernelMcpEgressText,
  kernelMcpEnvLiteralRefusal,
  kernelMcpInstallRefusalDetails,
  kernelMcpManagedEnvLiteralIssue,
  readKernelMcpInstallPlan,
  readKernelMcpInstallStarted,
} from '../../../core-adapter/mcp/managedInstall.ts';
import { kernelMcpRegistryPaths } from '../../../core-adapter/mcp/paths.ts';
import type { KernelMcpRegistryEntry } from '../../../core-adapter/mcp/registry.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { TextField } from '../../design/TextField.tsx';
import { codeOf } from '../../page/Answered.tsx';
import { doneOnce } from '../../page/answers.ts';
import { isRefusal, isUnclear, type Refusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { askKernel, connectorCatalog, useThisComputer } from '../catalog/catalog.ts';
import { Facts, type FactsProps } from '../catalog/Facts.tsx';
import { oneWords } from '../one/oneWords.ts';
import { egressOf } from '../one/Reach.tsx';
import { markButton, showNew } from './adding.ts';
import { addWords } from './addWords.ts';
import { findWords } from './findWords.ts';

type Variable = KernelMcpRegistryEntry['packages'][number]['envVars'][number];

export interface InstallProps {
  /** Null while nothing is chosen. */
  source: object | null;
  variables: readonly Variable[];
  /** The view in which it stands, which goes once it is installed. */
  from: string;
}

interface State {
  /** What it was asked for. Another wish needs another plan. */
  about: string;
  isBusy: boolean;
  plan: KernelMcpInstallPlan | null;
  problem: 'notPlanned' | 'notInstalled' | 'planChanged' | 'severalPrograms' | 'unclear' | null;
  isStarted: boolean;
  refusal: Refusal | null;
}
const START: State = { about: '', isBusy: false, plan: null, problem: null, isStarted: false, refusal: null };
/** The programs of a package, of which Core wants one. */
const NO_PROGRAMS = { of: '', bins: [] as readonly string[], chosen: '' };
const payloadOf = (answer: object): unknown => ('payload' in answer ? answer.payload : null);

/** Its answer was lost, and the new connector is there. */
const STARTED = { isStarted: true } as const;

/** The connector of a program that was not there before; null when nobody could look. */
const madeSince = (before: ReadonlySet<string>) => async () => {
  const now = await connectorCatalog.lookWhole();
  return now && (now.list.find(({ serverId, entry }) => entry?.managedInstall && !before.has(serverId)) ?? false);
};

/** Installs a program on this computer: Core makes a plan, the person reads it, and one click installs just that. */
export function Install({ source, variables, from }: InstallProps) {
  const t = useWords(findWords);
  const one = useWords(oneWords);
  const add = useWords(addWords);
  const common = useWords(commonWords);
  const nodeId = useThisComputer();
  const [values, setValues] = useState<Readonly<Record<string, string>>>({});
  const [sites, setSites] = useState('');
  const [programs, setPrograms] = useState(NO_PROGRAMS);
  const [last, setLast] = useState(START);
  const { egress, invalid } = egressOf(sites);
  const plain = variables.filter(({ secret }) => !secret);
  const secrets = variables.filter(({ secret }) => secret).map(({ name }) => name);
  const env = Object.fromEntries(Object.entries(values).filter(([, value]) => value !== ''));
  const of = JSON.stringify(source);
  const { bins, chosen: bin } = programs.of === of ? programs : NO_PROGRAMS;
  const asked = { source, nodeId, scope: { kind: 'user' }, egress, env, ...(bin !== '' && { bin }) };
  const body = buildKernelMcpInstallPlanRequest(asked);
  const about = JSON.stringify(asked);
  const state = last.about === about ? last : START;
  /** What comes too late for a wish is dropped. */
  const become = (next: Partial<State>) => setLast(now => (now.about === about ? { ...now, ...next } : now));

  /** `find`: what the request makes. */
  async function ask(
    path: string,
    sent: unknown,
    problem: 'notPlanned' | 'notInstalled',
    find: () => Promise<object | null | false> = async () => false,
  ) {
    setLast({ ...state, about, isBusy: true, problem: null, refusal: null });
    const answer = await doneOnce<Awaited<ReturnType<typeof askKernel>>, typeof STARTED>(
      [path, sent],
      () => askKernel(path, 'POST', sent),
      async () => {
        const found = await find();
        return found && STARTED;
      },
    );
    if (answer === STARTED) return STARTED;
    if (!isRefusal(answer)) return payloadOf(answer);
    const { bins: offered, plan } = kernelMcpInstallRefusalDetails(payloadOf(answer));
    if (offered.length > 0) setPrograms({ of, bins: offered, chosen: '' });
    // These two only want another look of the person.
    if (offered.length > 0) become({ isBusy: false, problem: 'severalPrograms' });
    else if (plan && answer.status === 409) become({ isBusy: false, plan, problem: 'planChanged' });
    else {
      const isOpen = problem === 'notInstalled' && isUnclear(answer);
      become({ isBusy: false, refusal: answer, problem: isOpen ? 'unclear' : problem });
    }
    return null;
  }
  async function makePlan() {
    const payload = await ask(kernelMcpRegistryPaths.plan(), body, 'notPlanned');
    if (payload === null) return;
    const plan = readKernelMcpInstallPlan(payload);
    become({ isBusy: false, plan, problem: plan ? null : 'notPlanned' });
  }
  async function install({ planDigest }: KernelMcpInstallPlan) {
    const isStillHere = markButton();
    const before = new Set(connectorCatalog.get().answer?.list.map(({ serverId }) => serverId));
    const sent = buildKernelMcpInstallRequest({ ...asked, planDigest });
    const payload = await ask(kernelMcpRegistryPaths.install(), sent, 'notInstalled', madeSince(before));
    if (payload === null) return;
    const isStarted = payload === STARTED || readKernelMcpInstallStarted(payload) !== null;
    become({ isBusy: false, plan: null, isStarted, problem: isStarted ? null : 'unclear' });
    const made = await madeSince(before)();
    if (made) await showNew(made.serverId, from, isStillHere);
  }

  const { isBusy, plan, problem, isStarted, refusal } = state;
  const literal = kernelMcpEnvLiteralRefusal(refusal?.error);
  if (nodeId === null) return <Notice kind="warning">{add.noComputer}</Notice>;
  return (
    <div className="ConnectorBody-form">
      <p>{t.computerFirst}</p>
      {plain.map(({ name, description, required }) => {
        const value = values[name] ?? '';
        const issue = value === '' ? null : kernelMcpManagedEnvLiteralIssue(name, value);
        const told = issue ?? (literal?.name === name ? literal.issue : null);
        return (
          <TextField
            key={name}
            label={name}
            required={required}
            value={value}
            onValue={next => setValues({ ...values, [name]: next })}
            hint={description}
            error={told && (told === 'value_newline' || told === 'value_too_long' ? t[told] : t.name_invalid)}
          />
        );
      })}
      <TextField
        label={one.reach}
        value={sites}
        onValue={setSites}
        spellCheck={false}
        hint={one.reachAbout}
        error={invalid.length > 0 ? one.notUsed(invalid.join(', ')) : null}
      />
      {secrets.length > 0 && <p>{t.later(secrets.join(', '))}</p>}
      {bins.length > 0 && (
        <Select
          label={t.whichProgram}
          value={bin}
          options={['', ...bins].map(value => ({ value, label: value || t.whichProgram }))}
          onValue={chosen => setPrograms({ of, bins, chosen })}
        />
      )}
      {plan && <Plan plan={plan} />}
      {isStarted && <Notice>{one.installing}</Notice>}
      {problem && (
        <Notice
          kind={problem === 'planChanged' || problem === 'severalPrograms' ? 'warning' : 'error'}
          code={refusal && codeOf(refusal)}
        >
          {problem === 'unclear' ? common.unclear : t[problem]}
        </Notice>
      )}
      {plan ? (
        <Button kind="primary" busy={isBusy} onClick={() => void install(plan)}>
          {t.install}
        </Button>
      ) : (
        <Button
          kind="primary"
          busy={isBusy}
          disabled={!body || invalid.length > 0 || plain.some(({ name, required }) => required && !values[name])}
          onClick={() => void makePlan()}
        >
          {t.prepare}
        </Button>
      )}
    </div>
  );
}

/** What the person agrees to, just as Core sent it. */
function Plan({ plan: { npm, command, egress, envNames, depCount } }: { plan: KernelMcpInstallPlan }) {
  const t = useWords(findWords);
  const rows: FactsProps['rows'] = [
    [t.installs, `${npm.name} ${npm.version}`],
    ['', depCount === null ? null : t.parts(depCount)],
    [t.runs, command],
    [t.reaches, egress ? kernelMcpEgressText(egress) || t.nothing : t.notSaid],
    [t.variables, envNames.join(', ')],
  ];
  return <Facts rows={rows} />;
}
