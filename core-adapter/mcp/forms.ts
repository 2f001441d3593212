/** What the readers of Core's connectors share. */
import { KERNEL_MCP_REGISTRY_LIMITS } from '../../core-contracts/mcp/values.ts';
import { isRecord, own, type Reader } from '../../shared/reading/read.ts';
import { code, displayText, https } from '../../shared/reading/values.ts';
import { onOneLine } from '../../shared/shownText.ts';

/** Codes that Core names things with. Their lists grow, so any of them is taken. */
export const safeCode = code(120);

/** Other people's text, safe to be shown: on one line, without characters that are not seen, cut to its length. */
export function kernelMcpPlainText(value: unknown, maximum: number): string | null {
  return typeof value === 'string' ? (displayText(maximum)(onOneLine(value)) ?? null) : null;
}
export const plainText =
  (maximum: number): Reader<string> =>
  value =>
    kernelMcpPlainText(value, maximum) ?? undefined;

/** An address that can be opened in the browser, as an address parser writes it. */
export function kernelMcpHttpsLink(value: unknown): string | null {
  const link = https(KERNEL_MCP_REGISTRY_LIMITS.url)(value);
  return link === undefined ? null : new URL(link).href;
}

/** The `details` of a refusal, beside its code or above it. */
export function refusalDetails(payload: unknown): Record<string, unknown> {
  if (!isRecord(payload)) return {};
  const error = own(payload, 'error');
  const inner = isRecord(error) ? own(error, 'details') : undefined;
  const details = isRecord(inner) ? inner : own(payload, 'details');
  return isRecord(details) ? details : {};
}

/** The rows of a list that read, and how many did not: one of them never costs the others. */
export function readRows<T>(rows: readonly unknown[], read: Reader<T>): { rows: T[]; unreadable: number } {
  const found = rows.flatMap(row => read(row) ?? []);
  return { rows: found as T[], unreadable: rows.length - found.length };
}
