import type { PermissionPolicyV2 } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import {
  policyWithoutRetiredItem,
  type RetiredItem,
} from '../../../core-contracts/runner/approvals/policyInventory.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { retiredWords } from './folderWords.ts';

export interface RetiredPermissionsProps {
  rootId: string;
  policy: PermissionPolicyV2;
  busy: boolean;
  onSave(change: (now: PermissionPolicyV2) => PermissionPolicyV2): void;
}

/** What was allowed once and is followed no more: the person says that they have seen it, and it goes. */
export function RetiredPermissions({ rootId, policy, busy, onSave }: RetiredPermissionsProps) {
  const t = useWords(retiredWords);
  const { answer } = useAnswer(() => api.localRunner.getPolicyInventory(), `${rootId} ${JSON.stringify(policy)}`);
  const ofFolder = answer?.roots.find(one => one.rootId === rootId);
  const wordsOf = (item: RetiredItem) => {
    if (item.kind === 'rule_too_broad') return t.rule(item.rule.match.pattern);
    return item.kind === 'allowlist_too_broad' ? t.host(item.host) : t[item.kind];
  };
  return ofFolder?.retired.map(item => {
    const action = policyWithoutRetiredItem(policy, item) && (
      <Button size="small" busy={busy} onClick={() => onSave(now => policyWithoutRetiredItem(now, item) ?? now)}>
        {t.agree}
      </Button>
    );
    return (
      action && (
        <Notice key={JSON.stringify(item)} kind="warning" action={action}>
          {wordsOf(item)}
        </Notice>
      )
    );
  });
}
