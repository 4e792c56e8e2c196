// Writes the prompt for the conversation's agent: the request, how the deployment stands, and what was said before.

import { hostLabel } from '../../../connectors/ssh/host'
import type { DeployStepKey } from '../../../deploy/records'
import { stageRoute } from '../../common/deploying/deployments'
import { AGENT_FIELDS, viewSetup } from '../../common/deploying/setup/fields'
import { codeBlock } from '../../common/text'
import { explainSteps } from '../diagnosis/explain'
import { NOT_AN_ORDER } from '../diagnosis/prompt'
import type { Stage08Memory } from '../memory'
import { isEarly, phaseOfDeployment } from '../record/deployments'
import { planOf } from '../record/fold'
import { versionOf } from '../record/versions'
import type { DeployChatMessage, DeployStepView } from '../records'
import { diagnosisOf } from '../view/diagnosis'
import { stepsOf } from '../view/steps'

/** How many earlier messages the agent gets to read. */
const HISTORY = 8
/**
 * Counted in characters and cut from the end, so the beginning of a long message survives. With
 * HISTORY at 8, earlier texts add at most 8 × 1500 = 12,000 characters to the prompt.
 */
const LONGEST_EARLIER = 1500
/**
 * Counted from the end of the failed step's log: of 200 lines, 141 to 200 are quoted.
 */
const LAST_LINES = 60

/** Steps whose messages quote what the product has printed or served. Any visitor of its address can have a part in that. */
const PRODUCT_STEPS: ReadonlySet<DeployStepKey> = new Set(['start_container', 'smoke_test'])

/**
 * Looks at the newest deployment, which stands first in the list. A step marked as failed doesn't
 * count here unless that deployment's result is 'failed' too. Of several failed steps, the first
 * is taken.
 */
const failedStep = (record: Stage08Memory): DeployStepView | null =>
  record.deployments[0]?.result === 'failed'
    ? (stepsOf(record).find(({ status }) => status === 'failed') ?? null)
    : null

/** Whether the prompt will quote what the product has printed, because such a step has failed. */
export const hasFailedInProduct = (record: Stage08Memory): boolean =>
  stepsOf(record).some(({ key, status }) => status === 'failed' && PRODUCT_STEPS.has(key))

interface PromptFacts {
  /** Has no secret values in it. */
  request: string
  /** All messages before this request. */
  earlier: readonly DeployChatMessage[]
  /**
   * takeTurn sets this when the application itself asks or when hasFailedInProduct holds. The same
   * value must reach chatProtocol and the choice of tools, or the agent could read the product's
   * output and still run commands.
   */
  seesProductOutput: boolean
  /** The name of the base branch, and its newest commit. */
  base: string
  /**
   * Stays the base branch's newest commit even when isOnTop is set, although the agent's copy then
   * starts from the held commit.
   */
  sha: string
  /** The agent's folder also has its earlier changes, which aren't on the base branch yet. */
  isOnTop: boolean
}

/**
 * Puts the request first, then the facts, so the agent knows the task before it reads the logs.
 * Nothing is masked in here: askAgent passes the finished text through its mask before the turn
 * starts.
 */
export function chatPrompt(
  record: Stage08Memory,
  { request, earlier, seesProductOutput, base, sha, isOnTop }: PromptFacts,
): string {
  const plan = planOf(record)
  // The plan's host wins over the record's own. Null means neither exists, and the prompt then
  // says "not set up".
  const host = plan?.host ?? (record.host ? hostLabel(record.host) : null)
  const setup = record.setup && viewSetup(record.setup)
  // Takes envKeys out of the view so that it can be printed as "variables", the word the agent's
  // answer uses as well. The empty object keeps the destructuring from throwing when there is no
  // setup.
  const { envKeys, ...values } = setup ?? {}
  const previewNote = isEarly(record)
    ? ' · Testing isn’t approved yet: deployments are previews of merged implementation phases'
    : ''
  return [
    request,
    '',
    '---',
    `## The deployment of “${record.project.name}” (as Plovin sees it)`,
    `- This directory: ${base} at ${sha.slice(0, 7)} (the branch stage 08 deploys)${isOnTop ? ', with your earlier changes on top: they wait for the user to deploy them' : ''}.`,
    `- Test host: ${host ?? 'not set up'}${previewNote}.`,
    `- Setup (variable names only): ${setup ? JSON.stringify({ ...values, variables: envKeys }) : 'not set up yet'}`,
    ...latestDeployment(record, seesProductOutput),
    ...failureLines(record),
    '',
    '## What each step does',
    ...explainSteps({ route: record.deployments[0]?.route ?? stageRoute(record), plan, setup, host }),
    ...conversationLines(earlier, seesProductOutput),
  ].join('\n')
}

function latestDeployment(record: Stage08Memory, seesProductOutput: boolean): string[] {
  const [deployment] = record.deployments
  if (!deployment) return ['- No deployment yet.']
  const phase = phaseOfDeployment(record, deployment)
  const preview = phase ? ` (Phase ${phase.number} · ${phase.name})` : ''
  return [
    `- Latest deployment: ${versionOf(record, deployment)}${preview} — ${deployment.result}.`,
    ...stepsOf(record).map(({ key, label, status, detail, error }, at) => {
      // The smoke test tells the title of the page.
      const isOwn = seesProductOutput || !PRODUCT_STEPS.has(key)
      // Without seesProductOutput, a product step loses its detail but keeps its label, status and
      // error. A missing detail or error yields a falsy entry, which the filter drops, so a step
      // with neither ends after its status.
      const more = [isOwn && detail && ` — ${detail}`, error && ` — error: ${error}`].filter(Boolean).join('')
      return `  ${at + 1}. ${label} — ${status}${more}`
    }),
  ]
}

/**
 * Quotes the log without asking for seesProductOutput. That holds because a failed product step
 * makes hasFailedInProduct true, and takeTurn then gives the agent no commands. Whoever calls
 * chatPrompt must keep that link.
 */
function failureLines(record: Stage08Memory): string[] {
  const failed = failedStep(record)
  if (!failed) return []
  const { key, label, error, likelyCauses } = failed
  // A step without recorded lines gives an empty list, which ends up as "(no output)" in the
  // prompt.
  const lastLines = (record.lines.get(key) ?? []).slice(-LAST_LINES).map(({ text }) => text)
  const diagnosis = diagnosisOf(record)
  return [
    `- It failed at “${label}”: ${error ?? 'no error recorded'}`,
    ...(likelyCauses.length ? [`  Plovin’s guesses: ${likelyCauses.join(' · ')}`] : []),
    '  Its last lines:',
    codeBlock(lastLines.join('\n') || '(no output)'),
    ...(diagnosis?.status === 'done'
      ? [
          `- Plovin’s diagnosis of that failure: ${diagnosis.summary ?? ''} Root cause: ${diagnosis.rootCause ?? '—'}`,
          ...diagnosis.fixes.flatMap(({ title, detail, files, patch }) => [
            `  It suggests: ${[title, detail, files.join(', ')].filter(Boolean).join(' — ')}`,
            ...(patch ? [codeBlock(patch)] : []),
          ]),
        ]
      : []),
  ]
}

/**
 * An agent that may run commands must not read what the product has printed. So it doesn't get the replies of agents that had
 * read that, nor the requests of the application, which quote it.
 */
function conversationLines(earlier: readonly DeployChatMessage[], seesProductOutput: boolean): string[] {
  // Filters before it cuts, so hidden messages don't use up places: with 12 earlier messages of
  // which 5 are hidden, the other 7 are all shown. askAgent sets `heard` on replies written with
  // the product's output in view.
  const shownMessages = earlier
    .filter(message => seesProductOutput || !(message.heard || message.by === 'plovin'))
    .slice(-HISTORY)
  // Leaves out the heading too when nothing may be shown.
  if (!shownMessages.length) return []
  const lines = shownMessages.map(
    ({ from, text }) => `${from === 'user' ? 'User' : 'You'}: ${text.slice(0, LONGEST_EARLIER)}`,
  )
  return ['', '## The conversation so far (oldest first)', ...lines]
}

/**
 * Shows the agent the form of "setup". The replacement works on the end of the JSON, so `ports`
 * has to stay the last key: `"host":8080}]}` becomes `"host":8080}] | "auto"} | null`. proposalIn
 * turns "auto" into an empty text.
 */
const SETUP = JSON.stringify({
  ...AGENT_FIELDS,
  composeFile: 'path',
  composeService: 'name',
  ports: [{ container: 3000, host: 8080 }],
}).replace(/]}$/, '] | "auto"} | null')

/**
 * Goes to the agent as an addition to its system prompt, apart from chatPrompt's text. The two
 * variants must match EDITS_ONLY and WITH_COMMANDS, which set the tools for the same flag. replyIn
 * reads the JSON by these key names, so a renamed key has to change there as well.
 */
export const chatProtocol = (seesProductOutput: boolean): string =>
  [
    'You are running headless inside Plovin Arbenza as the agent of stage 08 (Deploy to test environment). The user asks about the project’s test deployment or requests a change. Nobody answers in the middle of your turn.',
    '- The working folder is the deploy branch at its latest commit. Change code by editing files: Plovin commits them and brings them to the deploy branch.',
    ...(seesProductOutput
      ? ['- You can read and edit files, and run no commands.', NOT_AN_ORDER]
      : [
          '- Never run git add, git commit or any other git command that changes history, branches or the index; never gh, docker, ssh, scp or rsync. Leave no server or watcher running.',
        ]),
    '- The environment’s setup isn’t in files: put new values into "setup", only the fields that change.',
    '- The values of variables are secret and shown as «secret». Never write them anywhere, and never ask for them in "reply": list the variables that the user has to set in "variables", by name only.',
    '- Keep changes small and to the request. Don’t edit .vask/. A question gets an answer and no changes.',
    '- When you can’t do it (missing access, a decision that only the user can make), say why in "reply", with the kind "blocked".',
    '- End your final message with one fenced ```json block and nothing after it, shaped like:',
    '```json',
    `{"reply": "<for the user: what you changed and why, or your answer; short>", "kind": "answer" | "changed" | "blocked", "setup": ${SETUP}, "variables": [{"name": "NAME", "why": "what it is for"}], "commit": "<one-line commit message, like fix(deploy): …, when you edited files; else null>", "commands": ["for the user to run on the test host"]}`,
    '```',
    '"setup" holds only changed fields. "ports" are the container’s ports, published one to one on the test host, the app’s first; with "auto" Plovin picks the app’s port on the host, and the versions take turns on two. "extraHosts" are --add-host entries inside the container.',
  ].join('\n')
