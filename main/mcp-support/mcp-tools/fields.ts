// Arguments that several tools have in common.

import { z } from 'zod'
import { MOST_STAGES } from '../../../common/pipelines'

export const text = z.string().min(1)
export const projectId = text.describe('Project id')
export const runId = text.describe('Run id')
export const stageNumber = z.int().min(1).max(MOST_STAGES)
