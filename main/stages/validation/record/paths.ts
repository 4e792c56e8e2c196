// The places of a validation's results: they are in the application's own folder first, and in the repository when the run has
// ended.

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
/** The list of screens that the screen flow stage has written. */
export const SCREENS_PATH = '.vask/design/screens.json'

export const shotPath = (key: string): string => `${SHOTS_DIR}/${plainName(key)}.png`
export const tracePath = (key: string): string => `${TRACES_DIR}/${plainName(key)}.json`

/** The application's folder with the results of a project's runs. */
export const resultsOf = (projectId: string): string =>
  join(shell().app.path('userData'), projectFile('stage09', projectId, 'results'))

/** The folder with one run's results. In it, files have the same paths as in the repository. */
export const resultsOfRun = (projectId: string, runId: string): string =>
  join(resultsOf(projectId), plainName(runId))
