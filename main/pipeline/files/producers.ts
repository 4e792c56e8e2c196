// Finds out which run, and which agent in it, has made the newest version of an artifact.

import { objectIn } from '../../../common/json'
import { engineOfModel, isOpenCodeSession } from '../../core/bridge/agent-labels'
import { ok, type Result } from '../../core/result'
import { getArtifacts, getArtifactVersions, getRunLogsWhere } from '../../session'
import type { Artifact } from '../../session/records'

const ENGINES = ['chatgpt', 'claude_code', 'opencode', 'gemini'] as const
/** So begins a line of a run's log that holds an event, as JSON. */
const EVENT = 'plovin:event '

type ProducingEngine = (typeof ENGINES)[number]

export interface ArtifactProducer {
  /** Null: a person has made the version by hand. */
  runId: string | null
  /** Null: the run's log doesn't say. */
  engine: ProducingEngine | null
}

/** By "artifact:version". Who has made a version never changes, so it is asked only once. */
const producersByVersion = new Map<string, ArtifactProducer>()

/**
 * Answers the producers by artifact id. Those that can't be read now are left out, and are asked for again the next
 * time.
 */
export async function producers(
  projectId: string,
  artifactIds: string[],
): Promise<Result<Record<string, ArtifactProducer>>> {
  const wantedIds = new Set(Array.isArray(artifactIds) ? artifactIds : [])
  if (!wantedIds.size) return ok({})
  const artifacts = await getArtifacts(projectId)
  if (!artifacts.ok) return artifacts

  // Several artifacts may come from the same run: its log is read once.
  const engines = new Map<string, Promise<Result<ProducingEngine | null>>>()
  const engineOf = (runId: string) => {
    const engine = engines.get(runId) ?? runEngine(runId)
    engines.set(runId, engine)
    return engine
  }

  const wanted = artifacts.data.filter(({ id }) => wantedIds.has(id))
  const found = await Promise.all(wanted.map(artifact => producerOf(artifact, engineOf)))
  const producers: Record<string, ArtifactProducer> = {}
  for (const [index, producer] of found.entries()) {
    if (producer) producers[wanted[index]!.id] = producer
  }
  return ok(producers)
}

async function producerOf(artifact: Artifact, engineOf: typeof runEngine): Promise<ArtifactProducer | null> {
  const key = `${artifact.id}:${artifact.currentVersion}`
  const cached = producersByVersion.get(key)
  if (cached) return cached
  const runId = await producingRunOf(artifact)
  if (runId === undefined) return null
  const engine = runId ? await engineOf(runId) : ok(null)
  if (!engine.ok) return null
  const producer = { runId, engine: engine.data }
  producersByVersion.set(key, producer)
  return producer
}

/**
 * The run that has made the newest version. Null: a person has. Undefined: that can't be read now. With the artifact
 * itself, the service sends only who has made the first version.
 */
async function producingRunOf({
  id,
  currentVersion,
  producedByRunId,
}: Artifact): Promise<string | null | undefined> {
  if (currentVersion <= 1) return producedByRunId ?? null
  const versions = await getArtifactVersions(id)
  const current = versions.ok && versions.data.find(({ version }) => version === currentVersion)
  return current ? (current.producedByRunId ?? null) : undefined
}

/** The agent that the run's log names last: within a run, one agent may take over from another. */
async function runEngine(runId: string): Promise<Result<ProducingEngine | null>> {
  const lines = await getRunLogsWhere(runId, { stream: 'system' })
  return lines.ok ? ok(lines.data.reduce(engineAfter, null)) : lines
}

/** The agent that works after this line of the log, when `previous` has worked before it. */
function engineAfter(previous: ProducingEngine | null, { text }: { text: string }): ProducingEngine | null {
  const event = text.startsWith(EVENT) ? objectIn(text.slice(EVENT.length)) : null
  // The event of a ChatGPT session doesn't name ChatGPT, but that of its proposal does.
  if (event?.type !== 'session' && event?.type !== 'proposal') return previous
  const namedEngine = ENGINES.find(engine => engine === event.engine)
  if (namedEngine) return namedEngine
  if (isText(event.model)) return engineOfModel(event.model)
  if (isText(event.sessionId)) return isOpenCodeSession(event.sessionId) ? 'opencode' : 'claude_code'
  return previous
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
