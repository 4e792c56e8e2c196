// Where validation's results stand: in the repository, and until they are there, in the application's own folder.

import { join } from 'node:path'
import { shell } from '../../../core/shell'
import { plainName, projectFile } from '../../common/project-file'

/** The stage's own folder in the repository. */
export const DIR = '.vask/validation'
export const REPORT = 'Validation-report.md'
export const REPORT_PATH = `${DIR}/${REPORT}`
export const PLAN_PATH = `${DIR}/scenarios.json`
export const SHOTS_DIR = `${DIR}/screenshots`
export const TRACES_DIR = `${DIR}/traces`
/** The screen flow's list of screens. */
export const SCREENS_PATH = '.vask/design/screens.json'

export const shotPath = (key: string): string => `${SHOTS_DIR}/${plainName(key)}.png`
export const tracePath = (key: string): string => `${TRACES_DIR}/${plainName(key)}.json`

/** The results of a project's runs. */
export const resultsOf = (projectId: string): string =>
  join(shell().app.path('userData'), projectFile('stage09', projectId, 'results'))

/** The folder of one run's results. Below it, everything has the path that it gets in the repository. */
export const resultsOfRun = (projectId: string, runId: string): string =>
  join(resultsOf(projectId), plainName(runId))
