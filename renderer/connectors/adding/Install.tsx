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
import { isRefusal, type Refusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { askKernel, connectorCatalog, isUnclear, lookAtConnectors, useThisComputer } from '../catalog/catalog.ts';
import { connectorsWords } from '../catalog/connectorsWords.ts';
import { Facts, type FactsProps } from '../catalog/Facts.tsx';
import { oneWords } from '../one/oneWords.ts';
import { egressOf } from '../one/Reach.tsx';
import { showNew } from './adding.ts';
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
  isBusy: boolean;
  plan: KernelMcpInstallPlan | null;
  /** Programs of the package, of which Core wants one. */
  bins: readonly string[];
  problem: 'notPlanned' | 'notInstalled' | 'planChanged' | 'unclear' | null;
  isStarted: boolean;
  refusal: Refusal | null;
}
const START: State = { isBusy: false, plan: null, bins: [], problem: null, isStarted: false, refusal: null };
const payloadOf = (answer: object): unknown => ('payload' in answer ? answer.payload : null);

/** Installs a program on this computer: Core makes a plan, the person reads it, and one click installs just that. */
export function Install({ source, variables, from }: InstallProps) {
  const t = useWords(findWords);
  const one = useWords(oneWords);
  const add = useWords(addWords);
  const common = useWords(connectorsWords);
  const nodeId = useThisComputer();
  const [values, setValues] = useState<Readonly<Record<string, string>>>({});
  const [sites, setSites] = useState('');
  const [bin, setBin] = useState('');
  const [state, setState] = useState(START);
  const { egress, invalid } = egressOf(sites);
  const plain = variables.filter(({ secret }) => !secret);
  const secrets = variables.filter(({ secret }) => secret).map(({ name }) => name);
  const env = Object.fromEntries(Object.entries(values).filter(([, value]) => value !== ''));
  const asked = { source, nodeId, scope: { kind: 'user' }, egress, env, ...(bin !== '' && { bin }) };
  const body = buildKernelMcpInstallPlanRequest(asked);
  /** Another wish needs another plan. */
  const wish = (change: () => void) => {
    change();
    setState(START);
  };

  async function ask(path: string, sent: unknown, problem: 'notPlanned' | 'notInstalled') {
    setState(held => ({ ...held, isBusy: true, problem: null, refusal: null }));
    const answer = await askKernel(path, 'POST', sent);
    if (!isRefusal(answer)) return payloadOf(answer);
    const { bins, plan } = kernelMcpInstallRefusalDetails(payloadOf(answer));
    const isNew = plan !== null && answer.status === 409;
    setState(held => ({
      ...{ isBusy: false, isStarted: false, plan: isNew ? plan : held.plan, bins, refusal: answer },
      problem: isNew ? 'planChanged' : problem === 'notInstalled' && isUnclear(answer) ? 'unclear' : problem,
    }));
    return null;
  }
  async function makePlan() {
    const payload = await ask(kernelMcpRegistryPaths.plan(), body, 'notPlanned');
    if (payload === null) return;
    const plan = readKernelMcpInstallPlan(payload);
    setState({ ...START, plan, problem: plan ? null : 'notPlanned' });
  }
  async function install({ planDigest }: KernelMcpInstallPlan) {
    const before = new Set(connectorCatalog.get().answer?.list.map(({ serverId }) => serverId));
    const sent = buildKernelMcpInstallRequest({ ...asked, planDigest });
    const payload = await ask(kernelMcpRegistryPaths.install(), sent, 'notInstalled');
    if (payload === null) return;
    const isStarted = readKernelMcpInstallStarted(payload) !== null;
    setState({ ...START, isStarted, problem: isStarted ? null : 'unclear' });
    await lookAtConnectors();
    const made = connectorCatalog.get().answer?.list.find(({ serverId }) => !before.has(serverId));
    if (made) await showNew(made.serverId, from);
  }

  const { isBusy, plan, bins, problem, isStarted, refusal } = state;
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
            onValue={next => wish(() => setValues({ ...values, [name]: next }))}
            hint={description}
            error={told && (told === 'value_newline' || told === 'value_too_long' ? t[told] : t.name_invalid)}
          />
        );
      })}
      <TextField
        label={one.reach}
        value={sites}
        onValue={next => wish(() => setSites(next))}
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
          onValue={next => wish(() => setBin(next))}
        />
      )}
      {plan && <Plan plan={plan} />}
      {isStarted && <Notice>{one.installing}</Notice>}
      {problem && (
        <Notice kind={problem === 'planChanged' ? 'warning' : 'error'} code={refusal && codeOf(refusal)}>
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
    [t.reaches, (egress && kernelMcpEgressText(egress)) || t.nothing],
    [t.variables, envNames.join(', ')],
  ];
  return <Facts rows={rows} />;
}
