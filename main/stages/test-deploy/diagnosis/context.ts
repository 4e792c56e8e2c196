// The folder that an agent finds in its copy of the repository: all that is known of the failure, so that it needs neither a
// command nor the network. The values of the setup's variables are taken out of it.

import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { StepLine } from '../../../deploy/records'
import { type Checkout, lockedGit, plumbing } from '../../../git'
import { explainSteps } from './explain'
import { type Failure, placeOf } from './failure'

export const CONTEXT_FOLDER = '.plovin-diagnosis'
const MOST_LINES = 2000
const LONGEST_DIFF = 200_000

interface Gathered {
  failure: Failure
  host: string
  /** What the copy isn't that it should be. */
  note: string | null
  history: string
  mask(text: string): string
}

export async function writeContext(folder: string, gathered: Gathered): Promise<void> {
  const { failure, host, note, history, mask } = gathered
  const { plan, setup } = failure
  const { envKeys, ...values } = setup ?? {}
  const known = { setup: setup && { ...values, variables: envKeys }, plan, vercel: plan?.vercel ?? null }
  const files = {
    'failure.md': failureText(failure, note),
    'step-log.txt': logText(failure.log),
    'host.txt': host,
    'setup.json': JSON.stringify(known, null, 2),
    'git.txt': history,
  }
  const place = join(folder, CONTEXT_FOLDER)
  // The repository may have something else of that name.
  await rm(place, { recursive: true, force: true })
  await mkdir(place)
  await Promise.all(Object.entries(files).map(([name, text]) => writeFile(join(place, name), mask(text))))
}

export const phaseText = ({ phase }: Pick<Failure, 'phase'>): string =>
  phase ? `Phase ${phase.number} · ${phase.name}` : ''

function failureText(failure: Failure, note: string | null): string {
  const { project, version, commit, steps, step, plan, setup } = failure
  const preview = failure.phase ? ` — ${phaseText(failure)}, a preview of a merged implementation phase` : ''
  const compose =
    plan?.compose ?? (setup?.composeFile ? { file: setup.composeFile, service: setup.composeService } : null)
  return [
    `# Failed test deployment of ${project}`,
    '',
    `- Deployed: ${version}${commit ? ` (commit ${commit})` : ''}${preview}`,
    `- Failed at step ${placeOf(failure)}: ${step.label}`,
    `- Error: ${step.error ?? '(none recorded)'}`,
    ...(step.likelyCauses.length
      ? ['- Plovin’s guesses:', ...step.likelyCauses.map(cause => `  - ${cause}`)]
      : []),
    ...(note ? [`- Note: ${note}`] : []),
    ...(compose && failure.route === 'docker'
      ? [
          `- This environment deploys the services of ${compose.file} (the routed one: ${compose.service}): the build and start steps below work on them, not on a single Dockerfile.`,
        ]
      : []),
    '',
    '## Steps',
    '',
    ...steps.flatMap(({ label, status, detail, error }, at) => [
      `${at + 1}. ${label} — ${status}`,
      ...(detail ? [`   ${detail}`] : []),
      ...(error ? [`   error: ${error}`] : []),
    ]),
    '',
    '## What each step does',
    '',
    ...explainSteps({ ...failure, host: plan?.host ?? null }),
    '',
    'Beside this file: step-log.txt (what the failed step has said), host.txt (what was read on the test host), setup.json (the environment’s setup and the deployment’s plan) and git.txt (the latest commits, and what has changed since the version that is live).',
    '',
  ].join('\n')
}

function logText(log: readonly StepLine[]): string {
  if (!log.length) return '(the step wrote no output)\n'
  const kept = log.slice(-MOST_LINES)
  const left = log.length - kept.length
  return [
    ...(left ? [`(the first ${left} lines are left out)`] : []),
    ...kept.map(({ t, level, text }) => `${t}  ${level === 'info' ? '' : `[${level}] `}${text}`),
    '',
  ].join('\n')
}

/** Nothing of the repository's own settings may run for it. */
const PLAIN = ['--no-ext-diff', '--no-textconv', '--no-color']

/** What the agent would ask git for. */
export const readHistory = (checkout: Checkout, commit: string, live: string | null): Promise<string> =>
  lockedGit(checkout, async handle => {
    const say = async (...args: string[]) => (await plumbing.git(handle, args)).stdout.trimEnd()
    const log = await say(
      'log',
      '-20',
      '--stat',
      ...PLAIN,
      '--format=%n%h %ad %s',
      '--date=short',
      commit,
      '--',
    )
    const since =
      live && live !== commit && (await plumbing.sha(handle, live))
        ? await say('diff', '--stat', '--patch', ...PLAIN, live, commit, '--')
        : ''
    return [
      '## The latest commits',
      log || '(none)',
      '',
      ...(since
        ? [
            `## Changed since the version that is live (${live?.slice(0, 7)})`,
            since.slice(0, LONGEST_DIFF),
            '',
          ]
        : []),
    ].join('\n')
  })
