// What several tools are given.

import { z } from 'zod'
import { LAST_STAGE } from '../../core/bridge/stage-kinds'

export const text = z.string().min(1)
export const projectId = text.describe('Project id')
export const runId = text.describe('Run id')
export const stageNumber = z.int().min(1).max(LAST_STAGE)
