// Has an agent answer a message to an AI teammate. The agent may read the repository and change the pipeline's documents.

import { lstat } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { ownAgent, runAgentTurn, type TurnBlock } from '../../agents'
import { getShellEnv } from '../../core/process'
import { getArtifacts, getProject } from '../../session'
import type { Artifact, Project } from '../../session/records'
import type { Assignment, TalkActivity, TalkThreadMessage, Teammate } from '../records'
import { isOrchestrator } from '../teammates'
import { assignmentBriefing, type TalkAssignment, teamBriefing } from './briefing'
import { inTalkCopy } from './copy'
import { layOutDocuments, publishTalkEdits } from './documents'
import type { TalkAnswer } from './notes'
import { withoutNotes } from './notes'
import { talkPrompt, talkSystemPrompt } from './prompt'
import { sessionOf } from './sessions'

/** The tools that the agent has. It gets no shell and no web. */
const TALK_TOOLS = 'Read,Write,Edit,Glob,Grep'
/** The tools by which an agent changes files. */
const WRITES: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit'])
const LONGEST_TURN_MS = 10 * 60_000
const NO_ANSWER = 'I couldn’t answer just now.'

interface TalkQuestion {
  teammate: Teammate
  assignment: TalkAssignment | null
  /** The work of all teammates. */
  team: readonly Assignment[]
  message: TalkThreadMessage
  /** What was said before, the oldest first. */
  earlier: readonly TalkThreadMessage[]
  onActivity: (activity: TalkActivity) => void
  signal: AbortSignal
}

export async function answerOf({
  teammate,
  assignment,
  team,
  message,
  earlier,
  onActivity,
  signal,
}: TalkQuestion): Promise<TalkAnswer> {
  const { project, artifacts } = await readWork(assignment)
  const briefing =
    isOrchestrator(teammate) && !assignment
      ? teamBriefing(teammate, team)
      : await assignmentBriefing(teammate, assignment, { project, artifacts })
  const stage = project?.stages.find(({ number }) => number === assignment?.stageNumber) ?? null

  return inTalkCopy({ teammateId: teammate.id, project, stage }, async cwd => {
    const documents = assignment ? await layOutDocuments(cwd, artifacts, assignment.stageNumber) : []
    const session = sessionOf(teammate.id, assignment?.id, cwd)
    const since = Date.now()
    const writtenFiles = new Set<string>()

    const promptParts = { briefing, message, teammate }
    // The agent remembers what it was told in its session. It lacks what was said since, with other people or below its own last answer.
    const lastToldIndex = earlier.findIndex(({ id }) => id === session.lastMessageId)

    const env = await getShellEnv()
    const result = await runAgentTurn({
      cwd,
      agent: await ownAgent(session.id, env),
      prompt: talkPrompt({ ...promptParts, earlier: earlier.slice(session.id ? lastToldIndex + 1 : 0) }),
      // For an agent that doesn't know the session, as when another one has to take over.
      anew: talkPrompt({ ...promptParts, earlier }),
      sessionId: session.id,
      tools: TALK_TOOLS,
      env,
      appendSystemPrompt: talkSystemPrompt(teammate, briefing),
      timeoutMs: LONGEST_TURN_MS,
      signal,
      onBlock(block) {
        const file = writtenFile(block, cwd)
        if (file) writtenFiles.add(file)
        onActivity(block.kind === 'tool' ? { phase: 'tool', summary: block.summary } : { phase: 'writing' })
      },
    })

    session.keep(result.sessionId, message.id)
    const text = [withoutNotes(result.text), result.error].filter(Boolean).join('\n\n') || NO_ANSWER

    // When the user has stopped the answer, none of its changes are kept.
    if (signal.aborted) return { text, published: [], refused: [], dropped: [] }

    const edits = assignment
      ? await publishTalkEdits(cwd, documents, { ...assignment, name: teammate.name })
      : { published: [], refused: [] }
    // Whatever else the agent has written is lost with the copy, and the user is told so.
    const documentPaths = new Set(documents.map(({ path }) => path))
    const otherFiles = [...writtenFiles].filter(path => !documentPaths.has(path))
    const wereWritten = await Promise.all(otherFiles.map(path => wasWritten(join(cwd, path), since)))
    return { text, ...edits, dropped: otherFiles.filter((_, index) => wereWritten[index]) }
  })
}

/** The project that the teammate works on and its documents, as far as they can be read. */
async function readWork(
  assignment: TalkAssignment | null,
): Promise<{ project: Project | null; artifacts: Artifact[] }> {
  if (!assignment) return { project: null, artifacts: [] }
  const [project, artifacts] = await Promise.all([
    getProject(assignment.projectId),
    getArtifacts(assignment.projectId),
  ])
  return { project: project.ok ? project.data : null, artifacts: artifacts.ok ? artifacts.data : [] }
}

/** The file that the agent is about to change, as its path in the folder with forward slashes. Null: none. */
function writtenFile(block: TurnBlock, cwd: string): string | null {
  if (block.kind !== 'tool' || !WRITES.has(block.name)) return null
  const path = block.input?.file_path ?? block.input?.notebook_path
  if (typeof path !== 'string') return null
  const within = relative(cwd, resolve(cwd, path)).replaceAll('\\', '/')
  // `.git` was made together with the copy, so it would look changed. No agent can write it.
  return within && !/^\.(?:\.|git$)/i.test(within) ? within : null
}

/** Whether a file has really changed since then: the agent's tool may have been refused. */
async function wasWritten(place: string, since: number): Promise<boolean> {
  const found = await lstat(place).catch(() => null)
  return found !== null && found.mtimeMs >= since - 1000
}
