import { type FormEvent, useEffect, useRef, useState } from 'react';
import {
  allowlistDomain,
  type PermissionPolicyV2,
  policyFromLocalPreset,
  policyWithAxes,
} from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import {
  LOCAL_FULL_ACCESS_PER_TASK_FEATURE,
  LOCAL_PERMISSION_APPROVALS,
  LOCAL_PERMISSION_NETWORKS,
  LOCAL_PERMISSION_PRESETS_V2,
  type PermissionPresetId,
  type PermissionPresetRow,
} from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { permissionRuleKey } from '../../../core-contracts/runner/approvals/taskScope.ts';
import { sameJson } from '../../../shared/json.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { Button } from '../../design/Button.tsx';
import { CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { TextField } from '../../design/TextField.tsx';
import { useAction } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { FolderData } from './FolderData.tsx';
import { FolderRefused } from './FolderRefused.tsx';
import { approvalWords, folderWords, networkWords, presetDetails, presetWords } from './folderWords.ts';
import { PreviewConsents } from './PreviewConsents.tsx';
import { RetiredPermissions } from './RetiredPermissions.tsx';
import { useRunnerStatus } from './useRunnerStatus.ts';
import './FolderPermissions.css';

const { localRunner } = api;
const PRESETS = Object.keys(LOCAL_PERMISSION_PRESETS_V2) as PermissionPresetRow[];

/** Made to what the folder allows at that moment: answers that were remembered meanwhile must stay. */
export type PolicyChange = (now: PermissionPolicyV2) => PermissionPolicyV2;

const withPreset =
  (preset: PermissionPresetRow): PolicyChange =>
  now => ({ ...policyFromLocalPreset(preset, now), ...(now.dataPolicy && { dataPolicy: now.dataPolicy }) });

/** What a folder allows. What widens it is confirmed in a box of the system before it holds. */
export function FolderPermissions({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(folderWords);
  const [presets, details] = [useWords(presetWords), useWords(presetDetails)];
  const [approvals, networks] = [useWords(approvalWords), useWords(networkWords)];
  const { rootId, displayPath, policy } = folder;
  const saving = useAction(
    async (change: PolicyChange) => {
      const now = await operationAnswer(localRunner.getPolicy(rootId));
      return isRefusal(now) ? now : operationAnswer(localRunner.setPolicy(rootId, change(now.policy)));
    },
    async change => {
      const now = await operationAnswer(localRunner.getPolicy(rootId));
      // Where it holds already, it changes nothing more.
      return isRefusal(now) ? null : sameJson(change(now.policy), now.policy) && { notice: null };
    },
  );
  useEffect(() => {
    // Where the Runner holds another one than is shown, the folders are told anew.
    void ask(localRunner.getPolicy(rootId));
  }, [rootId]);
  const removing = useAction(() => operationAnswer(localRunner.revokeBinding(rootId)));
  /** A list of hosts is sent once it has one. Until it holds, what was typed stays, whatever else is chosen or refused. */
  const [isListing, setListing] = useState(false);
  const line = useRef<Promise<unknown>>(Promise.resolve());
  /** One after the other, each upon what is so by then. What was chosen keeps the focus meanwhile. */
  const save = (change: PolicyChange) => {
    const turn = line.current.then(() => saving.run(change));
    line.current = turn;
    return turn;
  };
  function choose(change: PolicyChange) {
    setListing(false);
    void save(change);
  }
  const isOwn = policy.presetId === 'custom';
  const { capabilities, sandbox } = useRunnerStatus().answer ?? {};
  /** What this computer can do no more stays where it was chosen. */
  const isOffered = (id: PermissionPresetRow) => {
    if (id === policy.presetId) return true;
    if (id === 'strong_isolation') return sandbox?.strongIsolation === true;
    return id !== 'full_access_per_task' || capabilities?.includes(LOCAL_FULL_ACCESS_PER_TASK_FEATURE) === true;
  };
  const offered = PRESETS.filter(isOffered);
  const choices: PermissionPresetId[] = isOwn ? [...offered, 'custom'] : offered;
  const reachable = LOCAL_PERMISSION_NETWORKS.filter(network => network !== 'on' || policy.scope === 'unsandboxed');

  async function remove() {
    const choice = { message: t.removeQuestion(displayPath), detail: t.removeAbout, confirmLabel: t.removeVerb };
    if (!(await api.dialog.confirmChoice({ ...choice, destructive: true })) || !(await removing.run())) return;
    // Only what no longer belongs to a folder can go. This page is gone by then, so the box itself says when it failed.
    const forget = { detail: t.forgetAbout, confirmLabel: t.forgetVerb, destructive: true };
    let message: string = t.forgetQuestion;
    while (await api.dialog.confirmChoice({ ...forget, message })) {
      if (!isRefusal(await ask(operationAnswer(localRunner.purgeRevertData(rootId))))) return;
      message = t.forgetAgain;
    }
  }
  return (
    <div className="FolderPermissions">
      <RetiredPermissions rootId={rootId} policy={policy} busy={saving.isBusy} onSave={save} />
      <CardRow label={t.preset}>
        <Select
          label={t.preset}
          value={policy.presetId}
          options={choices.map(value => ({
            value,
            label: presets[value],
            ...(value !== 'custom' && { detail: details[value] }),
          }))}
          onValue={preset => preset !== 'custom' && choose(withPreset(preset))}
        />
      </CardRow>
      <CardRow label={t.approval}>
        <Select
          label={t.approval}
          value={policy.approval}
          options={LOCAL_PERMISSION_APPROVALS.map(value => ({ value, label: approvals[value] }))}
          onValue={approval => save(now => policyWithAxes(now, { approval }))}
        />
      </CardRow>
      <CardRow label={t.network}>
        <Select
          label={t.network}
          value={isListing ? 'allowlist' : policy.network}
          options={reachable.map(value => ({ value, label: networks[value] }))}
          disabled={policy.scope === 'read_only'}
          onValue={network =>
            network === 'allowlist' ? setListing(true) : choose(now => policyWithAxes(now, { network }))
          }
        />
      </CardRow>
      {(isListing || policy.network === 'allowlist') && (
        <Hosts
          policy={policy}
          isBusy={saving.isBusy}
          onSave={async change => {
            if (await save(change)) setListing(false);
          }}
        />
      )}
      <FolderData policy={folder.dataPolicy} onPolicy={dataPolicy => save(now => ({ ...now, dataPolicy }))} />
      {policy.rules.length > 0 && <h2>{t.rules}</h2>}
      {policy.rules.map(rule => (
        <CardRow key={permissionRuleKey(rule)} label={`${t[rule.effect]}: ${rule.match.pattern}`}>
          <Button
            size="small"
            onClick={() =>
              save(now => ({
                ...now,
                rules: now.rules.filter(one => permissionRuleKey(one) !== permissionRuleKey(rule)),
              }))
            }
          >
            {t.forget}
          </Button>
        </CardRow>
      ))}
      {folder.workspaceBindingId && <PreviewConsents bindingId={folder.workspaceBindingId} />}
      {saving.answer?.notice && <Notice kind="warning">{t.notHonoured}</Notice>}
      <FolderRefused refusal={saving.refusal} />
      <CardRow label={t.remove} about={t.removeAbout}>
        <Button size="small" busy={removing.isBusy} onClick={() => void remove()}>
          {t.removeVerb}
        </Button>
      </CardRow>
      <FolderRefused refusal={removing.refusal} />
    </div>
  );
}

interface HostsProps {
  policy: PermissionPolicyV2;
  isBusy: boolean;
  onSave(change: PolicyChange): void;
}

function Hosts({ policy, isBusy, onSave }: HostsProps) {
  const t = useWords(folderWords);
  const [text, setText] = useState(policy.allowlist.join(', '));
  const hosts = text.split(/[\s,，、]+/).filter(Boolean);
  const allowlist = hosts.flatMap(host => allowlistDomain(host) ?? []);
  const isReadable = allowlist.length === hosts.length && hosts.length > 0;
  function save(event: FormEvent) {
    event.preventDefault();
    if (isReadable) onSave(now => ({ ...policyWithAxes(now, { network: 'allowlist' }), allowlist }));
  }
  return (
    <form className="FolderPermissions-hosts" onSubmit={save}>
      <TextField label={t.hosts} value={text} onValue={setText} hint={t.hostsHint} />
      <Button type="submit" busy={isBusy} disabled={!isReadable}>
        {t.save}
      </Button>
    </form>
  );
}
