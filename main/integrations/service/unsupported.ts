// The answer for a tool that an operation doesn't know, whoever named it.

import { OS } from '../../core/platform'
import { fail } from '../../core/result'

export const unsupported = () =>
  fail('unsupported', `Plovin can’t drive this tool from ${OS.thisDevice} yet.`)
