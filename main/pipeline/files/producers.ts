// Which run, and which agent in it, made the version of an artifact that counts now.

import { objectIn } from '../../../common/json'
import { engineOfModel, isOpenCodeSession } from '../../core/bridge/agent-labels'
import { ok, type Result } from '../../core/result'
import { getArtifacts, getArtifactVersions, getRunLogsWhere } from '../../session'
import type { Artifact } from '../../session/records'

const ENGINES = ['chatgpt', 'claude_code', 'opencode', 'gemini'] as const
const EVENT = 'plovin:event '

type ProducingEngine = (typeof ENGINES)[number]

export interface ArtifactProducer {
  /** Null: the version was made by hand. */
  runId: string | null
  /** Null: the run doesn't tell. */
  engine: ProducingEngine | null
}

/** By artifact and version: who made a version never changes. */
const known = new Map<string, ArtifactProducer>()

/** What can't be read now is left out, and looked for again the next time. */
export async function producers(
  projectId: string,
  artifactIds: string[],
): Promise<Result<Record<string, ArtifactProducer>>> {
  const wanted = new Set(Array.isArray(artifactIds) ? artifactIds : [])
  if (!wanted.size) return ok({})
  const listed = await getArtifacts(projectId)
  if (!listed.ok) return listed
  const engines = new Map<string, ReturnType<typeof runEngine>>()
  const engineOf = (runId: string) => {
    const engine = engines.get(runId) ?? runEngine(runId)
    engines.set(runId, engine)
    return engine
  }
  const found = await Promise.all(
    listed.data
      .filter(({ id }) => wanted.has(id))
      .map(async artifact => [artifact.id, await producerOf(artifact, engineOf)] as const),
  )
  return ok(Object.fromEntries(found.filter((pair): pair is [string, ArtifactProducer] => pair[1] !== null)))
}

async function producerOf(artifact: Artifact, engineOf: typeof runEngine): Promise<ArtifactProducer | null> {
  const key = `${artifact.id}:${artifact.currentVersion}`
  const cached = known.get(key)
  if (cached) return cached
  const runId = await producingRun(artifact)
  if (runId === undefined) return null
  const engine = runId ? await engineOf(runId) : ok(null)
  if (!engine.ok) return null
  const producer = { runId, engine: engine.data }
  known.set(key, producer)
  return producer
}

/** An older service tells of the artifact only who made its first version. */
async function producingRun({
  id,
  currentVersion,
  producedByRunId,
}: Artifact): Promise<string | null | undefined> {
  if (currentVersion <= 1) return producedByRunId ?? null
  const versions = await getArtifactVersions(id)
  const current = versions.ok && versions.data.find(({ version }) => version === currentVersion)
  return current ? (current.producedByRunId ?? null) : undefined
}

/** Agents change within a run: the last one that it tells of counts. */
async function runEngine(runId: string): Promise<Result<ProducingEngine | null>> {
  const lines = await getRunLogsWhere(runId, { stream: 'system' })
  return lines.ok ? ok(lines.data.reduce(engineAfter, null)) : lines
}

function engineAfter(before: ProducingEngine | null, { text }: { text: string }): ProducingEngine | null {
  const event = text.startsWith(EVENT) ? objectIn(text.slice(EVENT.length)) : null
  // What ChatGPT proposes names it; its session alone doesn't.
  if (event?.type !== 'session' && event?.type !== 'proposal') return before
  const named = ENGINES.find(engine => engine === event.engine)
  if (named) return named
  if (isText(event.model)) return engineOfModel(event.model)
  if (isText(event.sessionId)) return isOpenCodeSession(event.sessionId) ? 'opencode' : 'claude_code'
  return before
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
