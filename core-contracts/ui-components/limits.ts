/**
 * How much a component in a reply may hold, for the readers of whole components and of their live pieces.
 * All values here but `UI_COMPONENT_LIMITS` and `UI_WIDGET_LIMITS` are assumed.
 */

export const UI_COMPONENT_LIMITS = {
  actionRefs: 8,
  actionLabelChars: 80,
  refChars: 1_024,
  evidenceRefs: 32,
  specBytes: 256 * 1024,
  specDepth: 32,
  inlineRows: 2_000,
  tableColumns: 64,
  geojsonFeatures: 2_000,
  geojsonBytes: 1024 * 1024,
  formFields: 32,
  sandboxBytes: 8 * 1024 * 1024,
  fallbackChars: 4_000,
  titleChars: 200,
} as const; // assumed, but for `inlineRows`

/** Of the kinds that contract v1.1 added. */
export const UI_COMPONENT_V11_READ_LIMITS = {
  checklistGroups: 32,
  checklistItemsPerGroup: 100,
  checklistItems: 400,
  textChars: 500,
  timelineItems: 200,
  timelineLanes: 12,
  detailChars: 2_000,
  compareSubjects: 8,
  compareRows: 64,
  stepsItems: 64,
  stepBodyChars: 4_000,
  groupChildren: 8,
  mapAnnotations: 99,
  followupTemplateChars: 1_000,
  templateChars: 1_000,
  stateBytes: 64 * 1024,
  followupValues: 32,
  followupValueChars: 2_000,
  calcInputs: 12,
  calcOutputs: 4,
  calcDerived: 16,
  calcColumns: 8,
  calcRows: 200,
  calcOptions: 50,
} as const;

export const UI_TABLE_PRESENTATION_LIMITS = { sources: 64, sourceLabelChars: 200, sourceVersionChars: 120 } as const;

/** Of the text cards. */
export const UI_COMPONENT_G1_LIMITS = {
  layoutItems: 12,
  layoutColumnsMin: 2,
  layoutColumnsMax: 4,
  layoutBodyChars: 4_000,
} as const;

/** Of what a calculator computes. The texts are as long as those that its reader takes. */
export const UI_COMPONENT_V11_LIMITS = {
  calcSteps: 100_000,
  followupTemplateChars: UI_COMPONENT_V11_READ_LIMITS.followupTemplateChars,
  templateChars: UI_COMPONENT_V11_READ_LIMITS.templateChars,
  listTemplateChars: 300,
} as const;

/** The data of a component that Core keeps and serves by itself. */
export const UI_COMPONENT_DATA_LIMITS = { rows: 10_000, bytes: 4 * 1024 * 1024 } as const;

export const UI_STREAM_LIMITS = { deltasPerComponent: 4_096, deltaValueBytes: 16_384 } as const;

export const UI_WIDGET_LIMITS = {
  mermaidBytes: 32_768,
  promptChars: 1_000,
  linkChars: 2_048,
  promptIntervalMs: 1_500,
  streamChunkChars: 16_384,
  codeBytes: 262_144,
} as const;

/** Of tools that are made of components, and of what a widget keeps. */
export const UI_TOOLS_SAVE_LIMITS = {
  sandboxStateDepth: 16,
  requestIdChars: 128,
  sandboxStateBytes: 64 * 1024,
  exportBytes: 8 * 1024 * 1024,
  exportValues: 32,
} as const;
