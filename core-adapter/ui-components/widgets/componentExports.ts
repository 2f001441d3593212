/** Calculators and widgets that were saved as tools: one page of HTML each, and where it is to land. */
import {
  ARTIFACT_LIBRARY_CATEGORY_DIRS,
  LIBRARY_CATEGORY_DIR_SET,
  libraryFileName,
} from '../../../core-contracts/artifacts/library.ts';
import { DEVICE_NODE_ID } from '../../../core-contracts/device-node/values.ts';
import { UI_TOOLS_SAVE_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import {
  UI_COMPONENT_EXPORT_KINDS,
  UI_COMPONENT_EXPORT_LIST_TYPE,
  UI_COMPONENT_EXPORT_SCRIPT_ROLES,
  UI_COMPONENT_EXPORT_TRANSFORM,
  UI_COMPONENT_EXPORT_TYPE,
  UI_EXPR_V1_NAME_PATTERN,
} from '../../../core-contracts/ui-components/values.ts';
import {
  exact,
  isRecord,
  type JsonRecord,
  list,
  map,
  nullable,
  type Read,
  type Reader,
  readable,
  record,
  refuse,
  to,
  variants,
} from '../../../shared/reading/read.ts';
import {
  any,
  bool,
  code,
  count,
  digest,
  int,
  is,
  like,
  number,
  oneOf,
  text,
  time,
} from '../../../shared/reading/values.ts';
import { type UiComponentAsked, wasAsked } from '../componentState.ts';
import { componentId } from '../specs/forms.ts';

const fileName: Reader<string> = (value, issues) => libraryFileName(value) ?? refuse(issues);
const categories = Object.keys(ARTIFACT_LIBRARY_CATEGORY_DIRS) as (keyof typeof ARTIFACT_LIBRARY_CATEGORY_DIRS)[];
const category = oneOf(categories);
const categoryDir: Reader<string> = (value, issues) =>
  LIBRARY_CATEGORY_DIR_SET.has(value) ? (value as string) : refuse(issues);
const identity = code(512);
const valueName = like(UI_EXPR_V1_NAME_PATTERN);

const deliverable = to(
  record({
    artifactId: identity,
    artifactVersionId: identity,
    category,
    categoryDir: text(16),
    fileName,
    contentType: text(256),
    contentDigest: digest,
    byteLength: int(1),
    selfContained: bool,
  }),
  ({ contentType: _, contentDigest: __, ...rest }) => rest,
);
export const readDeliverable = (value: unknown): Read<typeof deliverable> | null => deliverable(value) ?? null;

const instruction = variants('location', {
  project_folder: record({ location: is('project_folder'), bindingId: text(200), deliverable }),
  download: record({
    location: is('download'),
    downloadUrl: like(/^(?:https:\/\/|\/)[^\s\\]+$/, 2_048), // assumed
    deliverable,
  }),
  artifacts_library: record({
    location: is('artifacts_library'),
    deviceNodeId: like(DEVICE_NODE_ID),
    destination: to(
      record({
        rootKind: is('artifacts_library'),
        category,
        categoryDir,
        fileName,
        onNameTaken: is('rename_file'),
      }),
      ({ category, categoryDir, fileName }) => ({ category, categoryDir, fileName }),
    ),
    deliverable,
  }),
});
export type UiToolDeliverInstruction = Read<typeof instruction>;
export const readUiToolDeliverInstruction = (value: unknown): UiToolDeliverInstruction | null =>
  instruction(value) ?? null;

const tool = record({
  type: is(UI_COMPONENT_EXPORT_TYPE),
  exportId: code(200),
  runId: text(512),
  componentId,
  componentKind: oneOf(UI_COMPONENT_EXPORT_KINDS),
  title: text(200),
  artifactId: text(512),
  artifactVersionId: text(512),
  fileName,
  contentType: is('text/html; charset=utf-8'),
  contentDigest: digest,
  byteLength: int(1, UI_TOOLS_SAVE_LIMITS.exportBytes),
  selfContained: is(true),
  stateRevision: count,
  values: (value: unknown) => (value === undefined ? null : map(valueName, number())(value)),
  scripts: list(
    record({
      role: oneOf(UI_COMPONENT_EXPORT_SCRIPT_ROLES),
      sha256: digest,
      integrity: like(/^sha(?:256|384|512)-[A-Za-z0-9+/]+={0,2}$/),
    }),
    32,
    1,
  ),
  provenance: exact({
    kind: is('user'),
    inputs: list(text(200), 1, 1),
    transforms: list(is(UI_COMPONENT_EXPORT_TRANSFORM), 1, 1),
  }),
  createdAt: time,
});
const answer = record({ instruction: nullable(any), replay: bool });

type SavedTool = Omit<Read<typeof tool>, 'type' | 'contentType' | 'selfContained'>;
export type UiComponentExport = SavedTool & { instruction?: UiToolDeliverInstruction | null; replay?: boolean };

/** The answer to a save also says where the tool is to land; an entry of a list never does. */
export function readUiComponentExport(
  value: unknown,
  { expected, listItem = false }: { expected?: UiComponentAsked; listItem?: boolean } = {},
): UiComponentExport | null {
  const read = tool(value);
  if (!read || !wasAsked(read, expected)) return null;
  const { type: _, contentType: __, selfContained: ___, ...saved } = read;
  const sent = value as JsonRecord;
  if (listItem) return Object.hasOwn(sent, 'instruction') || Object.hasOwn(sent, 'replay') ? null : saved;
  const landing = answer(sent);
  return landing
    ? { ...saved, instruction: readUiToolDeliverInstruction(landing.instruction), replay: landing.replay }
    : null;
}

export function readUiComponentExportList(value: unknown, expected: UiComponentAsked): UiComponentExport[] | null {
  const head = record({
    type: is(UI_COMPONENT_EXPORT_LIST_TYPE),
    runId: text(512),
    componentId,
    exports: list(any, 50),
  })(value);
  if (!head || !wasAsked(head, expected)) return null;
  return readable(one => readUiComponentExport(one, { expected, listItem: true }) ?? undefined)(head.exports) ?? null;
}

const deviceNodeId = like(DEVICE_NODE_ID);
export function uiComponentExportRequestBody(input: { values?: unknown; deviceNodeId?: unknown }): JsonRecord {
  const values = isRecord(input.values) ? Object.entries(input.values) : null;
  const fits = values?.filter(
    ([name, value]) => valueName(name) !== undefined && (typeof value === 'boolean' || Number.isFinite(value)),
  );
  const device = deviceNodeId(input.deviceNodeId);
  return {
    ...(fits && { values: Object.fromEntries(fits.slice(0, UI_TOOLS_SAVE_LIMITS.exportValues)) }),
    ...(device !== undefined && { deviceNodeId: device }),
  };
}
