// The work on logos that takes so long that `runLogoJob` has it done in a thread of its own.

import { separateShapes } from '../one-color'
import { looksLike } from './compare'
import { traceJob } from './outlines'

export const JOBS = { trace: traceJob, compare: looksLike, separate: separateShapes }

export type JobName = keyof typeof JOBS
