// Says in one line whether a program on this computer is ready for the stages, or what is missing.

import { OS } from '../../core/platform'
import type { Outcome, Step2, ToolStatus } from '../tool-adapter'

// The second step is what a program needs after its installation, such as a sign-in.

/** What messages call the second step. */
const STEP2_NOUN: Record<Step2, string> = {
  sign_in: 'sign-in',
  agents: 'install',
  browser: 'browser',
  account: 'sign-in',
  provider: 'provider',
}

const SECOND_STEP_DONE: Record<Step2, (label: string | null) => string> = {
  sign_in: label => `signed in with ${label ?? 'an account'}`,
  agents: label => `commands installed in ${label ?? 'the agent'}`,
  browser: label => `browser ${label ?? 'found'}`,
  account: label => `signed in to ${label ?? 'an account'}`,
  provider: label => `runs on ${label ?? 'its provider'}`,
}

/** Says in a line how a program stands. */
export function describe({ product, state, binary, step2, auth }: ToolStatus): Outcome {
  const notReady = (message: string): Outcome => ({ ok: false, message })
  const ready = (message: string): Outcome => ({ ok: true, message })
  if (state === 'not_installed') return notReady(`${product} is not installed on ${OS.thisDevice}.`)
  if (state === 'broken') return notReady(`${product} fails to start: ${binary?.error ?? 'unknown error'}`)

  const program = `${product} ${binary?.version ?? ''}`.trim()
  if (auth.state === 'signed_in') return ready(`${program} · ${SECOND_STEP_DONE[step2](auth.label)}`)
  if (step2 === 'account') return ready(`${program} · not signed in (optional)`)
  if (auth.state === 'unknown') {
    const detail = auth.detail ?? 'no output'
    return notReady(`${program}: couldn’t read the ${STEP2_NOUN[step2]} status (${detail}).`)
  }
  if (step2 === 'sign_in') return notReady(`${program} is not signed in.`)
  const missing = step2 === 'agents' ? 'commands not installed.' : 'no browser found.'
  return notReady(`${program}: ${auth.detail ?? missing}`)
}
