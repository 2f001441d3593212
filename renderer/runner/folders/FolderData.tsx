import {
  LOCAL_DATA_POLICIES,
  LOCAL_DATA_POLICY_LABELS_EN,
  LOCAL_DATA_POLICY_LABELS_ZH,
  type LocalDataPolicy,
} from '../../../core-contracts/runner/settings.ts';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { operationAnswer } from '../../page/operation.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { dataWords, policyWords } from './folderWords.ts';

const LABELS = { zh: LOCAL_DATA_POLICY_LABELS_ZH, en: LOCAL_DATA_POLICY_LABELS_EN } as const;

export interface FolderDataProps {
  policy: LocalDataPolicy;
  onPolicy(next: LocalDataPolicy): void;
}

/** What of a folder may leave this computer while the assistant works there. */
export function FolderData({ policy, onPolicy }: FolderDataProps) {
  const t = useWords(dataWords);
  const titles = useWords(policyWords);
  const about = LABELS[useLanguage()];
  return (
    <>
      <div className="FolderPermissions-data">
        {t.leaves}
        <Select
          label={t.leaves}
          value={policy}
          options={LOCAL_DATA_POLICIES.map(value => ({
            value,
            label: titles[value],
            detail: about[value].detail,
          }))}
          onValue={onPolicy}
        />
        <small>{about[policy].detail}</small>
      </div>
      {policy === 'strict_local' && <NoModel />}
    </>
  );
}

/** Nothing else may work in such a folder. */
function NoModel() {
  const t = useWords(dataWords);
  const held = useAnswer(async () => {
    const answer = await operationAnswer(api.localRunner.getLocalModel());
    return answer === null ? { isMissing: true } : { isMissing: false };
  });
  return held.answer?.isMissing ? <Notice kind="warning">{t.noModel}</Notice> : null;
}
