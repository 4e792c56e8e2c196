// `vi.waitFor` has no setting for how long it waits, and gives up after a second.

import { vi } from 'vitest'
import { PATIENCE_MS } from './patience.mjs'

const { waitFor } = vi

vi.waitFor = (check, options) =>
  waitFor(check, { timeout: PATIENCE_MS, ...(typeof options === 'number' ? { timeout: options } : options) })
