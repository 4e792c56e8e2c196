// The agent's part of a talk turn: it reads, thinks, perhaps changes a document, and says something.

import { lstat } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { ownAgent, runAgentTurn, type TurnBlock } from '../../agents'
import { getShellEnv } from '../../core/process'
import { getArtifacts, getProject } from '../../session'
import type { Assignment, TalkActivity, TalkThreadMessage, Teammate } from '../records'
import { isOrchestrator } from '../teammates'
import { assignmentBriefing, type TalkAssignment, teamBriefing } from './briefing'
import { inTalkCopy } from './copy'
import { layOut, publishTalkEdits } from './documents'
import type { TalkAnswer } from './notes'
import { withoutNotes } from './notes'
import { talkPrompt, talkSystemPrompt } from './prompt'
import { sessionOf } from './sessions'

/** No shell and no web. */
const TALK_TOOLS = 'Read,Write,Edit,Glob,Grep'
const WRITES: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit'])
const LONGEST_TURN_MS = 10 * 60_000
const NO_ANSWER = 'I couldn’t answer just now.'

interface Asked {
  teammate: Teammate
  assignment: TalkAssignment | null
  /** Everybody's work. */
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
}: Asked): Promise<TalkAnswer> {
  const [read, listed] = assignment
    ? await Promise.all([getProject(assignment.projectId), getArtifacts(assignment.projectId)])
    : []
  const project = read?.ok ? read.data : null
  const artifacts = listed?.ok ? listed.data : []
  const briefing =
    isOrchestrator(teammate) && !assignment
      ? teamBriefing(teammate, team)
      : await assignmentBriefing(teammate, assignment, { project, artifacts })
  const stage = project?.stages.find(({ number }) => number === assignment?.stageNumber) ?? null

  return inTalkCopy({ teammateId: teammate.id, project, stage }, async cwd => {
    const documents = assignment ? await layOut(cwd, artifacts, assignment.stageNumber) : []
    const session = sessionOf(teammate.id, assignment?.id, cwd)
    const since = Date.now()
    const written = new Set<string>()
    const asked = { briefing, message, teammate }
    // Others have talked with the teammate on their computers, and what came of its last answer stands below that.
    const known = earlier.findIndex(({ id }) => id === session.told)
    const env = await getShellEnv()
    const result = await runAgentTurn({
      cwd,
      agent: await ownAgent(session.id, env),
      prompt: talkPrompt({ ...asked, earlier: earlier.slice(session.id ? known + 1 : 0) }),
      anew: talkPrompt({ ...asked, earlier }),
      sessionId: session.id,
      tools: TALK_TOOLS,
      env,
      appendSystemPrompt: talkSystemPrompt(teammate, briefing),
      timeoutMs: LONGEST_TURN_MS,
      signal,
      onBlock(block) {
        const file = writtenFile(block, cwd)
        if (file) written.add(file)
        onActivity(block.kind === 'tool' ? { phase: 'tool', summary: block.summary } : { phase: 'writing' })
      },
    })
    session.keep(result.sessionId, message.id)
    const said = [withoutNotes(result.text), result.error].filter(Boolean).join('\n\n') || NO_ANSWER
    // Who stops it wants none of it.
    if (signal.aborted) return { text: said, published: [], refused: [], dropped: [] }

    const edits = assignment
      ? await publishTalkEdits(cwd, documents, { ...assignment, name: teammate.name })
      : { published: [], refused: [] }
    const own = new Set(documents.map(({ path }) => path))
    const others = [...written].filter(path => !own.has(path))
    const isThere = await Promise.all(others.map(path => wasWritten(join(cwd, path), since)))
    return { text: said, ...edits, dropped: others.filter((_, at) => isThere[at]) }
  })
}

/** In the folder, with forward slashes. */
function writtenFile(block: TurnBlock, cwd: string): string | null {
  if (block.kind !== 'tool' || !WRITES.has(block.name)) return null
  const path = block.input?.file_path ?? block.input?.notebook_path
  if (typeof path !== 'string') return null
  const within = relative(cwd, resolve(cwd, path)).replaceAll('\\', '/')
  // Git's own file is as new as the copy, and no agent gets to write it.
  return within && !/^\.(?:\.|git$)/i.test(within) ? within : null
}

/** The tool may have been refused. */
async function wasWritten(place: string, since: number): Promise<boolean> {
  const found = await lstat(place).catch(() => null)
  return found !== null && found.mtimeMs >= since - 1000
}
