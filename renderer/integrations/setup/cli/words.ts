/** What the steps of a program’s setup are called: its second step is a different one for each kind. */
import type { Step2, ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import type { StepState } from '../pieces'

interface Names {
  product: string
  /** What the second step connects the program to. */
  account: string
}

/** Said of the first step while no copy is found. */
export const ABOUT: Record<Step2, (names: Names) => string> = {
  agents: ({ product, account }) =>
    `Plovin installs the ${product} commands into ${account}, which runs them.`,
  browser: () => `Plovin starts this MCP server on ${OS.thisDevice} to drive a headless browser.`,
  account: ({ product }) => `Plovin runs ${product} on ${OS.thisDevice}, over the project’s code.`,
  provider: ({ product, account }) =>
    `Plovin runs ${product} on ${OS.thisDevice}, on your ${account} models — or Ollama’s, set up in the Ollama connector.`,
  sign_in: ({ product, account }) => `Plovin runs ${product} in a terminal to use your ${account} account.`,
}

interface SecondStep {
  done: (label: string) => string
  /** Installed, but it couldn’t be read how it stands. */
  unknown: (account: string) => string
  open: (account: string) => string
}

const SECOND_STEP: Record<Exclude<Step2, 'account'>, SecondStep> = {
  agents: {
    done: label => `Commands installed in ${label}`,
    unknown: () => 'Couldn’t read the install status',
    open: account => `Install the commands into ${account}`,
  },
  provider: {
    done: label => `Provider: ${label}`,
    unknown: account => `Couldn’t reach the ${account}`,
    open: account => `The ${account} isn’t available`,
  },
  browser: {
    done: label => `Browser: ${label}`,
    unknown: () => 'Couldn’t check for a browser',
    open: () => 'Get a browser for Playwright',
  },
  sign_in: {
    done: label => `Signed in with ${label}`,
    unknown: () => 'Couldn’t read the sign-in status',
    open: account => `Sign in to ${account}`,
  },
}

/** None where the account is optional. */
export function secondStep({ state: installation, step2, auth }: ToolStatus, account: string) {
  if (step2 === 'account') return null
  const words = SECOND_STEP[step2]
  const detail = step2 !== 'sign_in' || auth.state === 'unknown' ? auth.detail : null
  const step = (state: StepState, title: string) => ({ state, title, detail })
  if (installation !== 'ready') return { ...step('blocked', words.open(account)), detail: null }
  if (auth.state === 'signed_in') {
    return step('done', words.done(auth.label ?? (step2 === 'browser' ? 'found' : account)))
  }
  return auth.state === 'unknown' ? step('warn', words.unknown(account)) : step('todo', words.open(account))
}

/** The program can be connected: installed, and through its second step unless that is optional. */
export const isReady = ({ state, step2, auth }: ToolStatus) =>
  state === 'ready' && (step2 === 'account' || auth.state === 'signed_in')
