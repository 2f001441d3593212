/**
 * The words and id forms of the components that a reply shows inline.
 * Values are assumed where nothing else is said.
 */

export const UI_COMPONENT_VERSION = 1;
/** Drawn from a spec, a card of Core's registry, or a widget in a frame of its own. */
export const UI_COMPONENT_TIERS = ['spec', 'registry', 'sandbox'] as const; // agreed
export const COMPONENT_NAME = /^[A-Za-z][A-Za-z0-9_.:-]{0,63}$/;
/** It stands in paths, so it is never a segment of dots. */
export const COMPONENT_ID = /^(?!\.{1,2}$)[A-Za-z0-9_.:-]{1,128}$/;
/** Names an item, a group, a lane or a row inside a component. */
export const UI_ITEM_ID = /^[A-Za-z0-9_.:-]{1,64}$/;
export const UI_COMPONENT_SIZES = ['compact', 'small', 'medium', 'large', 'wide', 'full'] as const;
export const UI_COMPONENT_SOURCES = ['chat_answer', 'agent_task', 'agent_step', 'project_edit', 'research'] as const;

export const UI_COMPONENT_EVIDENCE_KINDS = ['event', 'file', 'document_range', 'receipt'] as const; // agreed

export const UI_COMPONENT_DATA_REF_KINDS = [
  'inline',
  'document',
  'dataset',
  'attachment',
  'artifact',
  'file',
  'tool_output',
  'event',
] as const;
/** The kinds whose data Core serves for a component. */
export const UI_COMPONENT_DATA_ROUTE_KINDS = [
  'document',
  'dataset',
  'attachment',
  'artifact',
  'file',
  'tool_output',
] as const;
/** Where the reference of a kind has a form of its own. */
export const DATA_REF_PATTERNS: Readonly<Record<string, RegExp>> = {
  document: /^[A-Za-z0-9_.:-]{1,512}$/,
  dataset: /^[A-Za-z0-9_.:-]{1,512}$/,
};

export const UI_FOLLOWUP_ACTION = 'followup'; // agreed
export const UI_COMPONENT_ACTION_KINDS = [
  'submit',
  'link',
  'artifact',
  'file',
  'document',
  'preview',
  'event',
  'task',
  'settings',
] as const;
export const ACTION_REF_PATTERNS: Readonly<Record<string, RegExp>> = { link: /^https:\/\/[^\s]+$/ };

/** A name in the formulas of a component, and of a value that the user set in it. */
export const UI_EXPR_V1_NAME_PATTERN = /^[A-Za-z_][A-Za-z0-9_]{0,63}$/; // agreed
export const UI_NUMBER_FORMAT = /^(?:percent|bytes|fixed:[0-6]|currency:[A-Z]{3})$/; // agreed
/** A calendar date, or a date and a time to the minute. */
export const ISO_DATE_OR_MINUTE = /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])(?:T(?:[01]\d|2[0-3]):[0-5]\d)?$/;

export const UI_STYLE_TOKENS = ['accent', 'neutral', 'muted', 'success', 'warning', 'danger', 'info'] as const;
export const UI_LAYOUT_VARIANTS = ['columns', 'callout', 'cards', 'stack'] as const;
/** The name of a map that Core serves, or none. */
export const BASEMAP = /^[a-z0-9][a-z0-9-]{0,39}$/;

export const UI_FORM_FIELD_TYPES = ['string', 'number', 'integer', 'boolean'] as const;
export const FORM_FIELD_KEYS = [
  ...['type', 'title', 'description', 'enum', 'default'],
  ...['minLength', 'maxLength', 'minimum', 'maximum', 'format'],
] as const;

export const UI_CALC_INPUT_KINDS = ['number', 'stepper', 'slider', 'select', 'toggle'] as const; // agreed

/** What may stand in a step, and beside others in a group. */
export const UI_STEP_EMBED_KINDS = ['chart', 'table', 'map', 'calc', 'checklist', 'timeline', 'compare'] as const;
export const UI_GROUP_CHILD_KINDS = [...UI_STEP_EMBED_KINDS, 'steps'] as const;

/** Keys by which a chart would load something, or lead somewhere. */
export const FORBIDDEN_CHART_KEYS = ['url', 'href', 'src', 'usermeta'] as const;
/** A text that names something outside the chart. */
export const EXTERNAL_STRING =
  /^\s*(?:(?:https?|ftp|wss?|file|blob):\/|\/\/|\\\\|javascript:\S|data:[\w+.-]*[/;,])|\burl\s*\(/i; // assumed
export const SCHEMA_STRING = /^https:\/\/vega\.github\.io\/schema\/vega-lite\/v\d+(?:\.\d+){0,2}\.json$/;

/** A tag or a comment. */
export const RAW_HTML = /<(?:\/?[a-z][a-z0-9-]*(?:[\s/][^<>]*)?>|!--)/i;

/** The kinds that contract v1.1 added. Their data always lie in their `spec`. */
export const UI_SPEC_KINDS_V11_NEW = ['calc', 'checklist', 'timeline', 'compare', 'steps', 'group'] as const; // agreed

/** Letters of any script: the model names the columns after the data. */
export const COLUMN_KEY = /^[\p{L}\p{N}_][\p{L}\p{M}\p{N}_ .:-]{0,63}$/u;
export const UI_TABLE_COLUMN_TYPES = [
  'text',
  'string',
  'number',
  'integer',
  'boolean',
  'date',
  'datetime',
  'currency',
  'percent',
  'link',
] as const;
export const UI_TABLE_COLUMN_ALIGNS = ['left', 'center', 'right', 'start', 'end'] as const;
export const UI_TABLE_COLUMN_WIDTHS = ['narrow', 'normal', 'wide', 'auto'] as const;
export const UI_TABLE_COLUMN_SEMANTICS = ['excerpt', 'source', 'status', 'total', 'change'] as const;
export const UI_TABLE_PRESENTATION_PROFILES = ['default', 'compact', 'document', 'comparison', 'ledger'] as const;
export const SOURCE_ID = /^[A-Za-z0-9_.:-]{1,128}$/;

export const UI_SANDBOX_COMPONENT = 'widget';
export const UI_SANDBOX_CSP_PROFILE = 'vesk-ui-sandbox-v1';
/** The messages between a widget's frame and the page around it. */
export const UI_WIDGET_PROTOCOL = 'vesk-ui-sandbox/1'; // agreed
export const UI_SANDBOX_PROTOCOL = UI_WIDGET_PROTOCOL; // agreed
export const UI_WIDGET_RUNTIME_VERSION = 'widget-runtime/1';
/** A widget whose library is not here shows its text only, so these are more than Core is known to have. */
export const SANDBOX_LIBS = [
  ...['chartjs', 'chart.js', 'd3', 'topojson', 'topojson-client', 'vega', 'vega-lite', 'vega-embed'],
  ...['vega-interpreter', 'mermaid', 'maplibre-gl', 'leaflet', 'echarts', 'plotly', 'three', 'p5', 'pixi'],
  ...['gsap', 'matter', 'tone', 'katex', 'mathjs', 'lodash', 'papaparse', 'marked', 'react', 'react-dom'],
] as const;
/** A library and its version. */
export const LIB = /^[a-z0-9][a-z0-9._-]{0,63}@\d{1,4}\.\d{1,4}\.\d{1,4}$/;
export const SANDBOX_NEEDS = SANDBOX_LIBS; // agreed

export const UI_DOWNGRADE_REASONS = [
  'schema_invalid',
  'unsupported_component',
  'unsupported_tier',
  'too_large',
  'data_unavailable',
  'evidence_missing',
  'unsafe_content',
  'not_allowed',
  'render_failed',
  'timeout',
] as const;
export const UI_DOWNGRADE_OUTCOMES = ['replaced', 'rejected', 'failed', 'timeout', 'skipped'] as const;

export const UI_COMPONENT_STATE_TYPE = 'ui_component_state';
export const UI_COMPONENT_DATA_TYPE = 'ui_component_data';
export const UI_COMPONENT_DATA_FORMATS = ['rows', 'text', 'json', 'geojson'] as const;
export const UI_COMPONENT_DATA_UNAVAILABLE_REASONS = [
  'not_found',
  'expired',
  'deleted',
  'too_large',
  'not_allowed',
  'unsupported',
  'device_offline',
  'unavailable',
] as const;

/** With what Core refuses the run of a follow-up, by what went wrong. */
export const ASSISTANT_RUN_UI_FOLLOWUP_ERRORS = {
  invalid: { status: 400, code: 'ui_followup_invalid' },
  sourceNotFound: { status: 404, code: 'ui_followup_source_not_found' },
  componentNotFound: { status: 404, code: 'ui_followup_component_not_found' },
  actionNotFound: { status: 409, code: 'ui_followup_action_not_found' },
  valuesInvalid: { status: 422, code: 'ui_followup_values_invalid' },
  off: { status: 404, code: 'ui_followup_off' },
} as const;

export const UI_COMPONENT_STEP_ID = 'turn.ui_component'; // agreed
export const UI_COMPONENT_REJECTED_STEP_ID = 'ui_component.rejected'; // agreed

export const UI_SANDBOX_STATE_RESULT_TYPE = 'state.result';
export const UI_COMPONENT_EXPORT_TYPE = 'ui_component_export';
export const UI_COMPONENT_EXPORT_LIST_TYPE = 'ui_component_export_list';
export const UI_COMPONENT_EXPORT_KINDS = ['calc', 'widget'] as const; // agreed
export const UI_COMPONENT_EXPORT_SCRIPT_ROLES = ['runtime', 'library', 'widget', 'data'] as const;
export const UI_COMPONENT_EXPORT_TRANSFORM = 'ui_component_export';
