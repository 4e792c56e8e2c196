/** The texts of the steps in a program’s setup. Which second step there is depends on the program. */
import type { Step2, ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import type { StepState } from '../pieces'

interface Names {
  product: string
  /** What the second step connects the program to. */
  account: string
}

/** What the program is for: stands at the first step as long as it isn't installed. */
export const ABOUT: Record<Step2, (names: Names) => string> = {
  agents: ({ product, account }) =>
    `Plovin installs the ${product} commands into ${account}, which runs them.`,
  browser: () => `Plovin starts this MCP server on ${OS.thisDevice} to drive a headless browser.`,
  account: ({ product }) => `Plovin runs ${product} on ${OS.thisDevice}, over the project’s code.`,
  provider: ({ product, account }) =>
    `Plovin runs ${product} on ${OS.thisDevice}, on your ${account} models — or Ollama’s, set up in the Ollama connector.`,
  sign_in: ({ product, account }) => `Plovin runs ${product} in a terminal to use your ${account} account.`,
}

/** The step's title in each of its states. */
interface SecondStepTitles {
  done: (label: string) => string
  /** The program is installed, but it couldn't be found out whether this step is done. */
  unknown: (account: string) => string
  todo: (account: string) => string
}

const SECOND_STEP: Record<Exclude<Step2, 'account'>, SecondStepTitles> = {
  agents: {
    done: label => `Commands installed in ${label}`,
    unknown: () => 'Couldn’t read the install status',
    todo: account => `Install the commands into ${account}`,
  },
  provider: {
    done: label => `Provider: ${label}`,
    unknown: account => `Couldn’t reach the ${account}`,
    todo: account => `The ${account} isn’t available`,
  },
  browser: {
    done: label => `Browser: ${label}`,
    unknown: () => 'Couldn’t check for a browser',
    todo: () => 'Get a browser for Playwright',
  },
  sign_in: {
    done: label => `Signed in with ${label}`,
    unknown: () => 'Couldn’t read the sign-in status',
    todo: account => `Sign in to ${account}`,
  },
}

/** The second step as it is shown. Null for a program that works without one. */
export function secondStep({ state: installation, step2, auth }: ToolStatus, account: string) {
  if (step2 === 'account') return null

  const titles = SECOND_STEP[step2]
  if (installation !== 'ready') {
    return { state: 'blocked' as StepState, title: titles.todo(account), detail: null }
  }

  const detail = step2 !== 'sign_in' || auth.state === 'unknown' ? auth.detail : null
  const step = (state: StepState, title: string) => ({ state, title, detail })
  if (auth.state === 'signed_in') {
    const withoutLabel = step2 === 'browser' ? 'found' : account
    return step('done', titles.done(auth.label ?? withoutLabel))
  }
  if (auth.state === 'unknown') return step('warn', titles.unknown(account))
  return step('todo', titles.todo(account))
}

/** Whether the program can be connected: it is installed, and its second step is done or optional. */
export const isReady = ({ state, step2, auth }: ToolStatus) =>
  state === 'ready' && (step2 === 'account' || auth.state === 'signed_in')
