/**
 * Reads and changes single switches in the Runner's settings. Everything else in there stays as it is, in its place. A
 * section that the Runner would refuse is neither read nor mended, but it blocks its own switch alone.
 */
import {
  RUNNER_DOCUMENT_OCR_CONFIG_KEYS,
  RUNNER_DOCUMENT_OCR_LIMITS,
} from '../../../core-contracts/runner/converterStatus.ts';
import { type LocalModelConfig, validateLocalModelConfig } from '../../../core-contracts/runner/runs/localModel.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { int } from '../../../shared/reading/values.ts';
import { configInvalid } from './configFile.ts';

type Config = JsonRecord | null;

/** An absent section is an empty one. */
function sectionOf(parent: Config, name: string): JsonRecord {
  const section = parent ? own(parent, name) : undefined;
  if (section === undefined) return {};
  if (!isRecord(section)) throw configInvalid();
  return section;
}

function switchIn(section: JsonRecord, name: string): boolean {
  const on = own(section, name);
  if (on !== undefined && typeof on !== 'boolean') throw configInvalid();
  return on === true;
}

function checkedSwitch(enabled: unknown): boolean {
  if (typeof enabled !== 'boolean') throw configInvalid();
  return enabled;
}

const { pagesPerDocumentDefault, pagesPerDocumentMax } = RUNNER_DOCUMENT_OCR_LIMITS;
const readPages = int(1, pagesPerDocumentMax);
const OCR_KEYS: ReadonlySet<string> = new Set(RUNNER_DOCUMENT_OCR_CONFIG_KEYS);

export interface DocumentOcrSetting {
  enabled: boolean;
  pagesPerDocument: number;
}

export function readDocumentOcrSetting(config: Config): DocumentOcrSetting {
  const ocr = sectionOf(sectionOf(config, 'documents'), 'ocr');
  if (Object.keys(ocr).some(key => !OCR_KEYS.has(key))) throw configInvalid();
  const pages = own(ocr, 'pagesPerDocument');
  const pagesPerDocument = pages === undefined ? pagesPerDocumentDefault : readPages(pages);
  if (pagesPerDocument === undefined) throw configInvalid();
  return { enabled: switchIn(ocr, 'enabled'), pagesPerDocument };
}

export function withDocumentOcrEnabled(config: Config, enabled: unknown): JsonRecord {
  const on = checkedSwitch(enabled);
  readDocumentOcrSetting(config);
  const documents = sectionOf(config, 'documents');
  return { ...config, documents: { ...documents, ocr: { ...sectionOf(documents, 'ocr'), enabled: on } } };
}

export const readNetworkDefaultOutbound = (config: Config): boolean =>
  switchIn(sectionOf(config, 'network'), 'defaultOutbound');

export function withNetworkDefaultOutbound(config: Config, enabled: unknown): JsonRecord {
  const defaultOutbound = checkedSwitch(enabled);
  readNetworkDefaultOutbound(config);
  return { ...config, network: { ...sectionOf(config, 'network'), defaultOutbound } };
}

export const readMcpLocalChannel = (config: Config): boolean => switchIn(sectionOf(config, 'mcp'), 'localChannel');

export function withMcpLocalChannel(config: Config, enabled: unknown): JsonRecord {
  const localChannel = checkedSwitch(enabled);
  readMcpLocalChannel(config);
  return { ...config, mcp: { ...sectionOf(config, 'mcp'), localChannel } };
}

const agentOf = (config: Config): JsonRecord => {
  const agent = config ? own(config, 'agent') : undefined;
  return isRecord(agent) ? agent : {};
};

/** One that the Runner would not take counts as none. */
export function readLocalModel(config: Config): LocalModelConfig | null {
  const checked = validateLocalModelConfig(own(agentOf(config), 'localModel'));
  return checked.ok ? checked.value : null;
}

export function withLocalModel(config: Config, localModel: LocalModelConfig | null): JsonRecord {
  const { localModel: _before, ...others } = agentOf(config);
  if (localModel) return { ...config, agent: { ...agentOf(config), localModel } };
  if (Object.keys(others).length > 0) return { ...config, agent: others };
  const { agent: _agent, ...rest } = config ?? {};
  return rest;
}
