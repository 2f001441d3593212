/** A made-up public directory of connectors. Like every directory that anybody may write into, it has rows that are broken. */
import type { JsonRecord } from '../../../shared/reading/read.ts';

const SUBJECTS = [
  ['weather', 'Weather', 'Forecasts and warnings for any place'],
  ['library', 'City library', 'Finds, reserves and extends books'],
  ['trains', 'Trains', 'Connections, delays and platforms'],
  ['recipes', 'Recipes', 'Dishes for what is in the fridge'],
  ['stars', 'Night sky', 'What can be seen tonight, and where'],
  ['parcels', 'Parcels', 'Where a parcel is and when it comes'],
  ['plants', 'Plants', 'Recognises plants and tells how to water them'],
  ['choir', 'Choir', 'Rehearsals, scores and who sings what'],
  ['photos', 'Photo archive', 'Finds pictures by what is on them'],
  ['translate', 'Dictionary', 'Words in forty languages, with examples'],
] as const;
const PLACES = ['coast', 'hill', 'lake', 'wood'];

const OFFICIAL = 'io.modelcontextprotocol.registry/official';

export const REGISTRY_SERVERS: readonly JsonRecord[] = PLACES.flatMap((place, round) =>
  SUBJECTS.map(([id, title, description], at) => {
    const name = `example.${place}/${id}`;
    const isProgram = (at + round) % 2 === 1;
    const npm = {
      registryType: 'npm',
      identifier: `@${place}/${id}`,
      version: '1.2.0',
      transport: { type: 'stdio' },
      environmentVariables: [
        { name: 'REGION', description: 'Where you live', isRequired: false },
        ...(at === 1 ? [{ name: 'LIBRARY_TOKEN', description: 'From your library card', isRequired: true }] : []),
      ],
    };
    return {
      server: {
        name,
        title: round === 0 ? title : `${title} (${place})`,
        description,
        version: '1.2.0',
        repository: { url: `https://code.example/${place}/${id}`, source: 'code' },
        ...(isProgram
          ? { packages: [npm] }
          : { remotes: [{ type: 'streamable-http', url: `https://${id}.${place}.example/mcp` }] }),
        installSupport: at === 8 ? 'unsupported:oci' : isProgram ? 'managed_npm' : 'remote_url',
      },
      _meta: { [OFFICIAL]: { status: 'active', updatedAt: '2026-05-01T08:00:00Z', isLatest: true } },
    };
  }),
);

/** What comes along with the first page. */
export const BROKEN_ROWS: readonly JsonRecord[] = [
  { server: { name: 'no slash', version: '1.0.0', installSupport: 'remote_url' } },
  { server: { name: 'example.gone/away', version: '1.0.0', installSupport: 'remote_url' }, status: 'deleted' },
];
