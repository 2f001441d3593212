/**
 * A skill before it is written: what Core would find wrong with its `SKILL.md`, and the request.
 * `KERNEL_SKILL_METADATA_REQUIRE_KEYS` and `FIELD_NAME` are assumed.
 */
import {
  KERNEL_SKILL_WRITE_LIMITS,
  skillCopyBody,
  skillName,
  skillWriteBody,
} from '../../core-contracts/mcp/skillRoutes.ts';
import type { Read } from '../../shared/reading/read.ts';
import { byteLength, cut } from '../../shared/reading/values.ts';
import { type FrontmatterNode, splitMarkdown } from './frontmatter.ts';
import { KERNEL_SKILL_LIMITS } from './skillRecords.ts';

export const KERNEL_SKILL_STANDARD_FIELDS: readonly string[] = [
  ...['name', 'description', 'license', 'compatibility', 'metadata', 'allowed-tools'],
];
/** In these entries of its metadata a skill names the programs and packages that it needs. */
const KERNEL_SKILL_METADATA_REQUIRE_KEYS = {
  bins: 'requires-bins',
  python: 'requires-python',
  node: 'requires-node',
} as const;

export type KernelSkillIssue =
  | 'frontmatter_unreadable'
  | 'name_format'
  | 'name_mismatch'
  | 'description_missing'
  | 'description_too_long'
  | 'compatibility_too_long'
  | 'metadata_not_string_map';

export interface KernelSkillCheck {
  issues: KernelSkillIssue[];
  /** Fields and constructs that Core does not support. */
  unsupportedFields: string[];
  name: string | null;
  description: string;
  requires: Record<keyof typeof KERNEL_SKILL_METADATA_REQUIRE_KEYS, string[]>;
  allowedToolsHint: string[];
}

const FIELD_NAME = /^[^\s\u0000-\u001f]+$/;
const COMMAND = /!`[^`\n]+`/;
const ARGUMENTS = /\$ARGUMENTS(?![A-Za-z0-9_])|\$\{CLAUDE_[A-Z_]+\}/;

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
const scalarText = (node: FrontmatterNode | undefined): string | null =>
  node?.kind === 'scalar' && node.type !== 'null' ? node.text : null;
const lineOf = (node: FrontmatterNode | undefined) => oneLine(scalarText(node) ?? '');
const distinct = <T>(list: readonly T[]) => [...new Set(list)];
const words = (text: string) => text.split(/[\s,]+/).filter(word => word !== '');

export function checkKernelSkillMarkdown({
  markdown,
  dirName,
}: {
  markdown: unknown;
  dirName: unknown;
}): KernelSkillCheck {
  const { fields, body } = splitMarkdown(markdown);
  const issues: KernelSkillIssue[] = [];
  const folder = String(dirName ?? '');
  if (!fields) issues.push('frontmatter_unreadable');
  const named = skillName(scalarText(fields?.get('name')));
  if (fields && named === undefined) issues.push('name_format');
  else if (fields && named !== folder) issues.push('name_mismatch');

  const description = lineOf(fields?.get('description'));
  if (fields && description === '') issues.push('description_missing');
  if (description.length > KERNEL_SKILL_LIMITS.description) issues.push('description_too_long');
  if (lineOf(fields?.get('compatibility')).length > KERNEL_SKILL_LIMITS.compatibility) {
    issues.push('compatibility_too_long');
  }

  const metadata = fields?.get('metadata');
  const entries = metadata?.kind === 'map' ? metadata.entries : [];
  const told = new Map(
    entries.flatMap(([key, node]) => (node.kind === 'scalar' && node.type === 'string' ? [[key, node.text]] : [])),
  );
  if (metadata && (metadata.kind !== 'map' || told.size !== entries.length)) issues.push('metadata_not_string_map');
  const requiredBy = (key: string) =>
    distinct(words(told.get(key) ?? ''))
      .filter(word => word.length <= KERNEL_SKILL_LIMITS.requireName)
      .slice(0, KERNEL_SKILL_LIMITS.requires);

  const allowed = fields?.get('allowed-tools');
  const hints = allowed?.kind === 'list' ? allowed.items.map(lineOf) : words(lineOf(allowed));

  const unsupportedFields: string[] = [];
  const unsupported = (field: string) => {
    const name = cut(field, 120);
    if (!FIELD_NAME.test(field) || unsupportedFields.includes(name) || unsupportedFields.length >= 32) return;
    unsupportedFields.push(name);
  };
  for (const field of fields?.keys() ?? []) if (!KERNEL_SKILL_STANDARD_FIELDS.includes(field)) unsupported(field);
  if (COMMAND.test(body)) unsupported('!command');
  if (ARGUMENTS.test(body)) unsupported('arguments');

  return {
    issues: distinct(issues),
    unsupportedFields,
    name: skillName(folder) ?? null,
    description: cut(description, KERNEL_SKILL_LIMITS.description),
    requires: {
      bins: requiredBy(KERNEL_SKILL_METADATA_REQUIRE_KEYS.bins),
      python: requiredBy(KERNEL_SKILL_METADATA_REQUIRE_KEYS.python),
      node: requiredBy(KERNEL_SKILL_METADATA_REQUIRE_KEYS.node),
    },
    allowedToolsHint: distinct(hints.filter(hint => hint !== '').map(hint => cut(hint, 200))).slice(
      0,
      KERNEL_SKILL_LIMITS.allowedTools,
    ),
  };
}

export type SkillWriteRequestV1 = Read<typeof skillWriteBody>;
export type BuiltSkillWrite =
  { ok: true; body: SkillWriteRequestV1 } | { ok: false; code: 'skill_request_invalid' | 'skill_too_large' };

export function buildKernelSkillWriteRequest(input: unknown): BuiltSkillWrite {
  const invalid = { ok: false, code: 'skill_request_invalid' } as const;
  // A request that is too large says so first, whatever else is wrong with where it goes.
  const { bindingId, projectDir, expectedDigest, imported, ...content } = Object(input) as Record<string, unknown>;
  const written = skillWriteBody(content);
  if (!written) return invalid;
  const paths = (written.files ?? []).map(({ path }) => path.toLowerCase());
  if (paths.includes('skill.md') || new Set(paths).size !== paths.length) return invalid;
  const bytes = [written.skillMarkdown, ...(written.files ?? []).map(file => file.content)];
  if (bytes.reduce((sum, one) => sum + byteLength(one), 0) > KERNEL_SKILL_WRITE_LIMITS.writeTotalBytes) {
    return { ok: false, code: 'skill_too_large' };
  }
  const body = skillWriteBody(input);
  if (!body) return invalid;
  const isProject = body.scope === 'project';
  const fits = isProject
    ? body.bindingId !== undefined && body.imported === undefined
    : body.bindingId === undefined && body.projectDir === undefined && body.imported !== false;
  return fits ? { ok: true, body } : invalid;
}

export const buildKernelSkillCopyRequest = ({
  bindingId,
  projectDir,
}: {
  bindingId: unknown;
  projectDir?: unknown;
}): Read<typeof skillCopyBody> | null =>
  skillCopyBody({ bindingId, ...(projectDir !== undefined && { projectDir }) }) ?? null;
