// Where validation's results stand: in the repository, and until they are there, in the application's own folder.

import { join } from 'node:path'
import { shell } from '../../../core/shell'

/** The stage's own folder in the repository. */
export const DIR = '.vask/validation'
export const REPORT = 'Validation-report.md'
export const REPORT_PATH = `${DIR}/${REPORT}`
export const PLAN_PATH = `${DIR}/scenarios.json`
export const SHOTS_DIR = `${DIR}/screenshots`
export const TRACES_DIR = `${DIR}/traces`
/** Of the screen flow. */
export const SCREENS_PATH = '.vask/design/screens.json'

/** Ids and keys come from the service, and stand in names of files. */
const plain = (id: string) => id.replace(/[^\w-]/g, '_')

export const shotPath = (key: string): string => `${SHOTS_DIR}/${plain(key)}.png`
export const tracePath = (key: string): string => `${TRACES_DIR}/${plain(key)}.json`

/** A file that this computer keeps for a project's validation. */
export const fileNameOf = (projectId: string, ending: string): string =>
  `stage09/${plain(projectId)}.${ending}`

/** The results of a project's runs. */
export const resultsOf = (projectId: string): string =>
  join(shell().app.path('userData'), fileNameOf(projectId, 'results'))

/** Of one run. Below it, everything has the path that it gets in the repository. */
export const resultsOfRun = (projectId: string, runId: string): string =>
  join(resultsOf(projectId), plain(runId))
