/** The files of a folder on another computer of the account: Core asks the one that has them. */
import {
  sanitizeFileContent,
  sanitizeFileListing,
  sanitizeFileSearchResult,
  sanitizeFileWriteReceipt,
} from '../../../core-contracts/runner/files/projectFiles.ts';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { decodeBase64, encodeBase64 } from '../../../shared/base64.ts';
import { coreErrorCode } from '../../../shared/coreErrorBody.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { part } from '../../page/answers.ts';
import { isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import type { ProjectSource } from './source.ts';

type Relay = Pick<WindowApi['core'], 'localRunnerRelayRequest'>;
const refusal = (code: string): Refusal => ({ success: false, code });

export function farSource(core: Relay, { bindingId, name }: { bindingId: string; name: string }): ProjectSource {
  const changed = new Set<() => void>();
  /** Why it was refused stands in what Core passes on of that computer's answer. */
  async function relayed(...asked: Parameters<Relay['localRunnerRelayRequest']>) {
    const answer = await core.localRunnerRelayRequest(...asked);
    const code = answer.success ? null : coreErrorCode(answer.payload);
    return code === null ? answer : { ...answer, code };
  }
  const contentAt = (path: string) =>
    part(relayed(localRunnerRoutes.fileContent.path({ bindingId, path })), ({ payload }) =>
      sanitizeFileContent(payload, path),
    );
  return {
    id: bindingId,
    name,
    list: folder =>
      part(relayed(localRunnerRoutes.files.path({ bindingId, path: folder })), ({ payload }) =>
        sanitizeFileListing(payload, folder),
      ),
    async read(path, encoding) {
      const file = await contentAt(path);
      if (isRefusal(file) || file.encoding === encoding) return file;
      if (encoding === 'base64')
        return { ...file, encoding, content: encodeBase64(new TextEncoder().encode(file.content)) };
      const bytes = decodeBase64(file.content);
      if (!bytes) return refusal('answer_unreadable');
      try {
        // All that stands in the file, its very first sign too: what is saved is written as a whole.
        const text = new TextDecoder('utf-8', { fatal: !file.truncated, ignoreBOM: true }).decode(bytes);
        return { ...file, encoding, content: text };
      } catch {
        return refusal('file_binary');
      }
    },
    async viewed(path) {
      const file = await this.read(path, 'base64');
      if (isRefusal(file)) return file;
      if (file.truncated) return refusal('file_too_large');
      return { kind: 'inline', base64: file.content, label: path.split('/').at(-1)!, declared: null };
    },
    search: q =>
      part(relayed(localRunnerRoutes.fileSearch.path({ bindingId, q })), ({ payload }) =>
        sanitizeFileSearchResult(payload),
      ),
    async write({ path, revision: expectedRevision }, content) {
      const body = { path, content, expectedRevision }; // assumed
      const options = { method: 'POST', body };
      /** Whether the text stands there now. */
      const read = async () => {
        const now = await this.read(path, 'utf8');
        return isRefusal(now) || now.truncated ? null : now.content === content && { revision: now.revision };
      };
      const request = relayed(localRunnerRoutes.fileWrite.path({ bindingId }), options);
      const written = await settled(
        part(request, ({ payload }) => sanitizeFileWriteReceipt(payload, path)),
        read,
      );
      // The conflict may be with what was written before, when the answer did not come back in time.
      const same = isRefusal(written) && written.code === 'revision_conflict' && (await read());
      if (isRefusal(written) && !same) return written;
      for (const tell of changed) tell();
      return same || (written as Exclude<typeof written, Refusal>);
    },
    // What was done to them, only that computer knows.
    changes: async () => [],
    diff: async () => refusal('file_not_found'),
    onChanged(tell) {
      changed.add(tell);
      return () => void changed.delete(tell);
    },
  };
}
