/** What the window may ask about this computer's identity. It never sees the private key. */
import type { IdentityFileAnswer } from '../../../window-contract/requests/window.ts';
import { failureAnswer } from '../../shared/window/requestRegistrar.ts';
import { type DeviceIdentity, exportIdentity, type IdentityStorage, importIdentity } from './identity.ts';

interface FileBox {
  title: string;
  filters: { name: string; extensions: string[] }[];
}

export interface IdentityRequestsOptions {
  /** Whoever signs reads the identity from here at that moment; an import replaces it. */
  holder: { identity: DeviceIdentity };
  storage: IdentityStorage;
  boxes: {
    showSaveDialog(box: FileBox & { defaultPath: string }): Promise<{ canceled: boolean; filePath?: string }>;
    showOpenDialog(box: FileBox & { properties: ['openFile'] }): Promise<{ canceled: boolean; filePaths: string[] }>;
  };
}

const filters = [{ name: 'JSON', extensions: ['json'] }];

export function createIdentityRequests({ holder, storage, boxes }: IdentityRequestsOptions) {
  const answered = async (work: () => Promise<IdentityFileAnswer>): Promise<IdentityFileAnswer> => {
    try {
      return await work();
    } catch (error) {
      return failureAnswer(error);
    }
  };

  return {
    handleGetIdentity: () => ({ deviceId: holder.identity.deviceId, publicKey: holder.identity.publicKeyPem }),

    handleExportIdentity: () =>
      answered(async () => {
        const { canceled, filePath } = await boxes.showSaveDialog({
          title: 'Export device identity',
          defaultPath: `vesk-brell-identity-${holder.identity.deviceId.slice(0, 8)}.json`,
          filters,
        });
        if (canceled || !filePath) return { success: false };
        exportIdentity(storage, holder.identity, filePath);
        return { success: true, path: filePath };
      }),

    handleImportIdentity: () =>
      answered(async () => {
        const { canceled, filePaths } = await boxes.showOpenDialog({
          title: 'Import device identity',
          properties: ['openFile'],
          filters,
        });
        const [path] = filePaths;
        if (canceled || !path) return { success: false };
        holder.identity = importIdentity(storage, path);
        return { success: true, deviceId: holder.identity.deviceId };
      }),
  };
}
