// Helpers for writing the JSON schemas of the tools' arguments.

type Properties = Record<string, object>

/**
 * An empty `required` isn't written at all: its length 0 is spread, which adds nothing. Arguments
 * that aren't among the properties are ruled out by the schema.
 */
export const schema = (properties: Properties = {}, required: string[] = []) => ({
  type: 'object' as const,
  properties,
  ...(required.length && { required }),
  additionalProperties: false,
})

export const text = (maxLength: number, description?: string) => ({
  type: 'string',
  maxLength,
  ...(description && { description }),
})

export const wholeNumber = (minimum: number, maximum: number, description?: string) => ({
  type: 'integer',
  minimum,
  maximum,
  ...(description && { description }),
})
