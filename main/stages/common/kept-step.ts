// What a stage was asked for and hasn't done yet, on this computer: so it outlives whatever ends the application.

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { failureInWords } from '../../pipeline'
import { stageFile } from '../../session'
import type { StageRecord, Step } from './record'

interface KeptStep extends Step {
  iteration: number
}

type WithStep = StageRecord & { step?: Step | null }

const fileOf = ({ project, stage }: StageRecord) => stageFile('steps', project.id, stage.number)

export function keepStep(r: WithStep): void {
  try {
    mkdirSync(dirname(fileOf(r)), { recursive: true, mode: 0o700 })
    const { workspaceId, project } = r
    replaceFile(fileOf(r), JSON.stringify({ ...r.step, iteration: project.iteration, workspaceId }), 0o600)
  } catch (error) {
    console.error('[plovin] A step can’t be kept:', error)
  }
}

export function dropStep(r: WithStep): void {
  r.step = null
  rmSync(fileOf(r), { force: true })
}

export function readStep(r: StageRecord): KeptStep | null {
  try {
    const kept = JSON.parse(readFileSync(fileOf(r), 'utf8'))
    return typeof kept?.error === 'string' ? { ...kept, error: failureInWords(kept.error) } : kept
  } catch {
    return null
  }
}
