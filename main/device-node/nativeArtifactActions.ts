import { createCoreDeviceTransport } from './coreDeviceTransport.ts';
import { type DeviceNodeOptions, newDeviceNodeState } from './deviceNode.ts';
import { createDeviceRegistration } from './deviceRegistration.ts';

/** The device's Core client, as the rest of the application knows it. The work lies in modules around one state. */
export class NativeArtifactActions {
  readonly state = newDeviceNodeState();
  readonly request;
  readonly signedHeaders;
  readonly signedCoreRequest;
  readonly signedProjectWorkspaceLocalImport;
  readonly coreRendererOrigin;
  readonly invalidateDeviceCredential;
  readonly onDeviceCredentialRejected;
  readonly status;
  readonly register;
  readonly heartbeat;
  readonly resetRegistrationBackoff;
  readonly #deviceNodeId;

  constructor(options: DeviceNodeOptions) {
    const transport = createCoreDeviceTransport(options, this.state);
    this.request = transport.request;
    this.signedHeaders = transport.signedHeaders;
    this.signedCoreRequest = transport.signedCoreRequest;
    this.signedProjectWorkspaceLocalImport = transport.signedProjectWorkspaceLocalImport;
    this.coreRendererOrigin = transport.coreRendererOrigin;
    this.invalidateDeviceCredential = transport.invalidateDeviceCredential;
    this.onDeviceCredentialRejected = transport.onDeviceCredentialRejected;
    this.status = transport.status;
    this.#deviceNodeId = transport.deviceNodeId;

    const registration = createDeviceRegistration(options, this.state, transport.request);
    this.register = registration.register;
    this.heartbeat = registration.heartbeat;
    this.resetRegistrationBackoff = registration.resetRegistrationBackoff;
  }

  /** Empty while this desktop is not registered. */
  get deviceNodeId(): string {
    return this.#deviceNodeId();
  }
}
