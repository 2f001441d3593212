/** How far a run of the agent kernel used its skills, with the proof of each stage. */
import { SKILL_NAME, SKILL_NAME_MAX } from '../../../core-contracts/conversation-facts/contentProvenance.ts';
import {
  KERNEL_RECORD_ID,
  SKILL_USAGE_DELIVERY_CHECKS,
  SKILL_USAGE_ROOTS,
  SKILL_USAGE_STAGES,
  type SkillUsageStage,
} from '../../../core-contracts/run-step-facts/kernel/kernelProvenance.ts';
import { exact, list, nullable, type Read, to, variants } from '../../../shared/reading/read.ts';
import { code, digest, int, is, like, oneOf } from '../../../shared/reading/values.ts';
import { fullTime, tolerant } from '../../fact-forms/forms.ts';
import { toolCallId } from '../../fact-forms/stepIds.ts';

const recordId = like(KERNEL_RECORD_ID);
const skill = exact({ name: like(SKILL_NAME, SKILL_NAME_MAX), digest });
const common = <const Stage extends SkillUsageStage>(stage: Stage) => ({
  v: is(1),
  skill,
  runId: code(512),
  at: fullTime,
  stage: is(stage),
});
const script = like(/^[^\u0000-\u001f]{1,400}$/);

const stageRecord = variants('stage', {
  discovered: to(exact({ ...common('discovered'), root: oneOf(SKILL_USAGE_ROOTS) }), ({ v: _, root, ...one }) => ({
    ...one,
    evidence: { root },
  })),
  instructions_read: to(
    exact({ ...common('instructions_read'), recordId, bodyDigest: digest }),
    ({ v: _, recordId, bodyDigest, ...one }) => ({ ...one, evidence: { recordId, bodyDigest } }),
  ),
  executed: to(
    exact({
      ...common('executed'),
      toolCallId,
      script: nullable(script),
      exitCode: nullable(int(-255, 255)),
    }),
    ({ v: _, toolCallId, script, exitCode, ...one }) => ({ ...one, evidence: { toolCallId, script, exitCode } }),
  ),
  file_produced: to(
    exact({ ...common('file_produced'), fileVersionRecordId: recordId, sha256: digest }),
    ({ v: _, fileVersionRecordId, sha256, ...one }) => ({ ...one, evidence: { fileVersionRecordId, sha256 } }),
  ),
  delivery_verified: to(
    exact({
      ...common('delivery_verified'),
      recordId,
      checks: list(oneOf(SKILL_USAGE_DELIVERY_CHECKS), 16, 1),
      result: is('passed'),
    }),
    ({ v: _, recordId, checks, result, ...one }) => ({ ...one, evidence: { recordId, checks, result } }),
  ),
});
export type SkillUsageStageRecord = Read<typeof stageRecord>;
export const readSkillUsageStageRecord = tolerant(stageRecord);

/** How far this version of a skill came; null when no record is about it. */
export function skillUsageHighestStage(
  records: readonly SkillUsageStageRecord[],
  { name, digest }: { name: string; digest: string },
): SkillUsageStage | null {
  const reached = new Set(
    records.filter(({ skill }) => skill.name === name && skill.digest === digest).map(({ stage }) => stage),
  );
  return SKILL_USAGE_STAGES.findLast(stage => reached.has(stage)) ?? null;
}
