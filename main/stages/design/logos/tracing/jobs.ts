// What takes so long that it has a thread of its own.

import { separateShapes } from '../one-color'
import { looksLike } from './compare'
import { traceJob } from './outlines'

export const JOBS = { trace: traceJob, compare: looksLike, separate: separateShapes }

export type JobName = keyof typeof JOBS
