/** JSON Schema documents with which any node or engine can check what it is given. */
const DRAFT = 'https://json-schema.org/draft/2020-12/schema';

export type JsonSchema = Readonly<Record<string, unknown>>;

export const filledText = Object.freeze({ type: 'string', minLength: 1 });
export const anyObject = Object.freeze({ type: 'object', additionalProperties: true });
export const describedSchema = (schema: JsonSchema, description: string): JsonSchema =>
  Object.freeze({ ...schema, description });
export const listOfObjects = (description?: string): JsonSchema =>
  Object.freeze({ type: 'array', items: anyObject, ...(description !== undefined && { description }) });

/** An object that takes these properties and no others. */
export const closedSchema = (
  title: string,
  required: readonly string[],
  properties: Readonly<Record<string, JsonSchema>>,
): JsonSchema =>
  Object.freeze({
    $schema: DRAFT,
    title,
    type: 'object',
    additionalProperties: false,
    required: Object.freeze([...required]),
    properties: Object.freeze({ ...properties }),
  });

/** Who asks, and which request it is. */
export const REQUEST_CONTEXT_PROPERTIES = Object.freeze({ requestId: filledText, actorId: filledText });

export const envelopeSchema = (
  title: string,
  properties: Readonly<Record<string, JsonSchema>> = {},
  required: readonly string[] = ['requestId', 'actorId'],
): JsonSchema => closedSchema(title, required, { ...REQUEST_CONTEXT_PROPERTIES, ...properties });

export const coreToolInputSchema = (domain: string): JsonSchema =>
  envelopeSchema(`Vesk Core ${domain} tool input`, {
    targetId: filledText,
    uri: filledText,
    path: filledText,
    content: describedSchema({}, 'Structured or binary-safe payload represented by the caller.'),
    format: filledText,
    query: filledText,
    selector: filledText,
    arguments: anyObject,
    limits: anyObject,
  });
