import { routes } from '../routes.ts';

export const artifactRoutes = routes('bff', {
  version: { methods: ['GET'], path: '/api/artifacts/:artifactId/versions/:artifactVersionId' },
  preview: { methods: ['GET'], path: '/api/artifacts/:artifactId/versions/:artifactVersionId/preview' },
  conversion: { methods: ['GET'], path: '/api/artifacts/:artifactId/versions/:artifactVersionId/preview/conversion' },
  repairAttempts: { methods: ['POST'], path: '/api/artifacts/:artifactId/versions/:artifactVersionId/repair-attempts' },
  nativeDocument: {
    methods: ['GET', 'POST'],
    path: '/api/artifacts/:artifactId/versions/:artifactVersionId/native-document',
  },
});

/** A file that Core made of a version, for whoever has a grant for it. */
export const artifactDeliveryRoutes = routes('bff', {
  grants: { methods: ['POST'], path: '/api/artifact-delivery/grants' },
  open: { methods: ['GET'], path: '/api/artifact-delivery/open/:deliveryGrantId/:deliveryToken' },
});

/** What becomes of a version outside Core: where it was delivered, where it is to land, and its one file. */
export const artifactGatewayRoutes = routes('gateway', {
  deliveries: { methods: ['GET'], path: '/v1/artifacts/:artifactId/versions/:artifactVersionId/deliveries' },
  deliver: { methods: ['POST'], path: '/v1/artifacts/:artifactId/versions/:artifactVersionId/deliver' },
  deliverable: { methods: ['GET'], path: '/v1/artifacts/:artifactId/versions/:artifactVersionId/deliverable' },
  nativeActions: { methods: ['POST'], path: '/v1/artifacts/:artifactId/versions/:artifactVersionId/native-actions' }, // assumed
  grantedContent: { methods: ['GET'], path: '/v1/artifact-delivery/content/:deliveryGrantId/:deliveryToken' },
});
