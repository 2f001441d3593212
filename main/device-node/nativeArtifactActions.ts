import { createCoreDeviceTransport } from './coreDeviceTransport.ts';
import { type DeviceNodeOptions, newDeviceNodeState } from './deviceNode.ts';
import { createDeviceRegistration } from './deviceRegistration.ts';
import { createDeviceTaskClaims } from './deviceTaskClaims.ts';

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
  readonly poll;
  readonly attachTaskHandler;
  readonly attachClaimLane;
  readonly attachControlWorker;
  readonly attachConfirmedCommands;
  readonly furtherLanes;
  readonly hasPendingCommands;
  readonly desktopRunInProgress;
  readonly keepsClaimingWhileHidden;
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

    const claims = createDeviceTaskClaims(options, this.state, {
      request: transport.request,
      heartbeat: registration.heartbeat,
    });
    this.poll = claims.poll;
    this.attachTaskHandler = claims.attachTaskHandler;
    this.attachClaimLane = claims.attachClaimLane;
    this.attachControlWorker = claims.attachControlWorker;
    this.attachConfirmedCommands = claims.attachConfirmedCommands;
    this.furtherLanes = claims.furtherLanes;
    this.hasPendingCommands = claims.hasPendingCommands;
    this.desktopRunInProgress = claims.desktopRunInProgress;
    this.keepsClaimingWhileHidden = claims.keepsClaimingWhileHidden;
  }

  /** Empty while this desktop is not registered. */
  get deviceNodeId(): string {
    return this.#deviceNodeId();
  }
}
