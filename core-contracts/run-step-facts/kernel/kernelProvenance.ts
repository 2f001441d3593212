/**
 * Where the texts of an agent kernel run come from, and how far it used each of its skills.
 * All values here but `KERNEL_PROVENANCE_SITES` and `SKILL_USAGE_STAGES` are assumed.
 */
import { ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECKS } from './kernelReadPlane.ts';

export const KERNEL_PROVENANCE_SITES = ['core', 'runner'] as const;
/** What a compaction takes over as it was. */
export const KERNEL_PROVENANCE_CARRYOVER_PARTS = [
  'goal',
  'plan',
  'todo',
  'files',
  'decisions',
  'open_questions',
  'constraints',
  'tool_results',
] as const;
/** The field of a model's answer that holds a summary. */
export const KERNEL_PROVENANCE_SUMMARY_FIELD = 'summary';
export const KERNEL_PROVENANCE_LIMITS = { records: 512, entries: 64 } as const;
export const KERNEL_RUN_PROVENANCE_RESPONSE_LIMITS = { stages: 1_000, skills: 200 } as const;
/** A record that Core keeps of a run, such as that of a model's answer. */
export const KERNEL_RECORD_ID = /^[A-Za-z0-9_.:-]{1,200}$/;

/** How far a skill came, lowest first. */
export const SKILL_USAGE_STAGES = [
  'discovered',
  'instructions_read',
  'executed',
  'file_produced',
  'delivery_verified',
] as const;
export type SkillUsageStage = (typeof SKILL_USAGE_STAGES)[number];
/** Where the skill was found. */
export const SKILL_USAGE_ROOTS = ['builtin', 'user', 'home', 'bound', 'project', 'account'] as const;
export const SKILL_USAGE_DELIVERY_CHECKS = ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECKS;
