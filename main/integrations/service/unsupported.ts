// The answer when an operation is asked for a tool that doesn't have it.

import { OS } from '../../core/platform'
import { fail } from '../../core/result'

export const unsupported = () =>
  fail('unsupported', `Plovin can’t drive this tool from ${OS.thisDevice} yet.`)
