export type PipelineTables = Record<never, never>
