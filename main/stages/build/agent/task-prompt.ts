// What the agent that builds a task is told: at the beginning, and when it goes on after the user has written to it.

import { taskName } from '../tasks/ids'
import type { DesignFacts, TaskFile } from '../tasks/records'
import { MESSAGE_TAG, messageBlock, rulesOf, type UserMessage } from './messages'
import { designTools } from './plan-prompt'
import { COMMON_RULES, existingProduct, NO_GIT_RULE, type ProductFacts, points, sections } from './sections'

/**
 * Builds the texts for the agent that implements one task: the standing rules, the first prompt,
 * and the prompt with which a stopped session goes on. The rules are one fixed text, on which the
 * rework protocol in talk-prompt.ts is built too, so a change here also reaches reworks. The first
 * prompt is put together from a request whose parts are often absent; `sections` drops those and
 * sets blank lines between the rest. The resuming prompt brings just the new messages and how to
 * go on, and leaves the task's details to the session. The closing words COMMIT, QUESTION and
 * BLOCKED stand in the rules and in both prompts, so they have to be changed together.
 */
export const TASK_PROTOCOL = [
  'You are running headless inside Plovin Arbenza and implement one vask task in the project checkout, on the build phase’s branch. The user isn’t watching all the time but can answer a question (see QUESTION).',
  `- ${NO_GIT_RULE} Plovin commits your work and pushes it when you finish.`,
  '- Don’t edit .vask/specs/, .vask/features/, .vask/design/ or other tasks’ files. Plovin updates this task’s status.',
  COMMON_RULES,
  '- Before you end with COMMIT, try each acceptance criterion, or what the user asked you to change: run the command, send the request, start the app and open the screen, also empty, with a failure and as wide as a phone. Mend what doesn’t hold, and say in your summary what you couldn’t try.',
  '- Track your steps in your task list as the prompt says.',
  `- The user may write while you work; such messages start with "${MESSAGE_TAG}". Reply to each briefly in your next message (it is shown to them as your answer), follow it, then go on with the task.`,
  `- End your final message with exactly one of these lines:
  COMMIT: <a conventional commit subject for the change, e.g. "feat(engagement): at-risk query with configurable window">
  QUESTION: <one question for the user, with the options you see>
  BLOCKED: <one sentence: what is missing, and what the user has to do>
  QUESTION is for when you can’t go on without the user’s decision or information: a product decision, or an ambiguity that a wrong guess would make expensive. Plovin shows it to the user and resumes this session with the answer; leave your work where it stands. Decide smaller things yourself. BLOCKED is only for when the user must do something outside the code first: credentials, an external approval, a service to set up. A key that only the running product needs is no reason: read it from the environment, use a stand-in in the tests, and name it in your summary. Failing tests or lint that you can fix are a reason for neither.`,
].join('\n')

/**
 * Extends the product facts so that the whole request can be handed to `existingProduct`, which
 * picks `brand` and `isLive` from it.
 */
export interface TaskRequest extends ProductFacts {
  /** The project's name. */
  project: string
  /**
   * Always set, unlike in a pull request's fix: a task is built as part of a phase.
   */
  phase: { number: number; name: string }
  task: TaskFile
  /** The phase's finished tasks: "VASK-6 — Sign up" */
  done: readonly string[]
  /** The tasks that come after this one. */
  next: readonly string[]
  /** Set when an earlier attempt at the task has stopped. The reason is null when it isn't known. */
  stopped?: { reason: string | null }
  /**
   * Decides which of two wordings `designPointer` takes: reading frames with design tools, or
   * looking at the files in .vask/design/.
   */
  design: DesignFacts
  /** What the user wrote about this task before it began. */
  messages: readonly UserMessage[]
  /** What the user wrote about the phase's other tasks, or about this one in an earlier attempt. */
  notes: readonly string[]
}

/**
 * Closes the first prompt and is the same for every task. The ban on a commit step goes with the
 * git rule in the protocol: an agent that listed such a step would be refused the command, and the
 * step would stay open in its list.
 */
const HOW_TO_WORK = `How to work:
1. Start by listing 3 to 5 steps for this task in your task list (TaskCreate, or TodoWrite), with short labels of at most 5 words. Mark each step in progress when you start it and completed when it’s done. Add no commit step: Plovin commits.
2. Implement only this task’s scope, following the codebase’s conventions. Leave no stubs or sample data in the product.
3. Write or update the tests that cover it. Run the project’s tests, lint and typecheck that exist (package.json scripts, Makefile…) and fix what your change breaks.
4. Add dependencies only when the task needs them, with the project’s package manager.
5. Finish with a two- or three-line summary of what changed, then the COMMIT (or QUESTION, or BLOCKED) line.`

/**
 * The order is: the task, what to read, the design, the product's state, the neighbouring tasks,
 * an earlier attempt, the user's words, the way of working. A part that doesn't apply comes out as
 * false, undefined or an empty string, which `sections` filters out. With no finished or coming
 * tasks, no earlier attempt, no notes or messages, and neither product fact set, four parts are
 * left: the task, the reading, the design and the way of working.
 */
export function taskPrompt(request: TaskRequest): string {
  const { project, phase, task, done, next, stopped, design, messages, notes } = request
  // The space belongs to the suffix, since the sentence below puts the name and this side by side:
  // "a.md" becomes " (a.md)".
  const file = task.file && ` (${task.file})`
  // An unknown reason drops the brackets but not the paragraph below, which depends on `stopped`
  // itself. So `{ reason: null }` still tells the agent to look for partial work, while undefined
  // says nothing of an earlier attempt.
  const whyStopped = stopped?.reason ? ` (${stopped.reason})` : ''
  return sections(
    `Implement VASK task ${taskName(task)}${file}, part of phase ${phase.number} · ${phase.name} of the ${project} MVP.`,
    `${task.file ? 'Read the task file first, then what it references' : 'Read first'}: the FEATURE spec in .vask/features/, and .vask/specs/SPEC.md, architecture.md and DESIGN.md when they exist.`,
    designPointer(design),
    existingProduct(request),
    points('Already done in this phase (committed):', done),
    points('Comes after this task (don’t do it now):', next),
    stopped &&
      `An earlier attempt at this task stopped${whyStopped}. Its partial work may be in the working tree: check git status and git diff, and continue from it.`,
    points('What the user has said about this phase’s tasks (follow it here too):', notes),
    messages.length > 0 &&
      `The user wrote about this task before it started. Start your first message by replying to it briefly, then follow it:\n${messageBlock(messages)}`,
    HOW_TO_WORK,
  )
}

/** Tells the agent where it sees what a screen has to look like. */
function designPointer({ screens, pen, figma }: DesignFacts): string {
  // The angle brackets are meant literally: the agent puts the id of a frame there. Both wordings
  // below use this path.
  const thumbnail = '.vask/design/thumbs/<frameId>.png'
  // Gets `pen` and `figma` but not `screens`, so screens alone don't lead to the wording that
  // names tools. The result goes into the sentence "Read those frames in …" and has to read well
  // there.
  const tools = designTools({ pen, figma })
  if (!tools) {
    return `For a screen, the task’s design_refs (when it has them) and .vask/design/screens.json map it to its Pen.dev frame, and ${thumbnail} shows it.`
  }
  // The thumbnails are of Pen.dev frames, so a design that has Figma alone gets no such sentence.
  // It starts with a space because it is appended straight to the full stop.
  const pictures = screens || pen ? ` ${thumbnail} shows each Pen.dev frame.` : ''
  return `The task’s design_refs name the frames it implements ("pen:<frameId>", "figma:<nodeId>"); a screen without refs is in .vask/design/screens.json. Read those frames in ${tools} (structure, text, sizes, tokens and states) and build the UI to match them, reusing the codebase’s components and tokens.${pictures}`
}

/** For an agent that goes on with the task's session. */
export const resumePrompt = (
  task: Pick<TaskFile, 'vaskId' | 'title'>,
  messages: readonly UserMessage[],
): string =>
  sections(
    `The user wrote to you about ${taskName(task)}:`,
    messageBlock(messages),
    rulesOf(messages),
    'Reply to the user first, in a few sentences (they read it in a chat). Then go on with the task from where it stopped (check git status and git diff for the work so far) and finish it as before: run the tests, lint and typecheck, and end with the COMMIT, QUESTION or BLOCKED line.',
  )
