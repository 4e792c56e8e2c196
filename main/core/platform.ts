// The machine that the application runs on, and how messages speak of it.

import { homedir } from 'node:os'
import { type Family, platformCopy } from './bridge/platform-words'

export {
  COPY,
  type Family,
  osFamily,
  platformCopy,
} from './bridge/platform-words'

export type Env = NodeJS.ProcessEnv

/** What the searches for programs need to know, so that they can be asked about another machine too. */
export interface Machine {
  family: Family
  env: Env
  home: string
}

export const OS = platformCopy(process.platform)

export const thisMachine = (): Machine => ({ family: OS.family, env: process.env, home: homedir() })
