// Shows results that aren't a part of the stage's view: screenshots, the report as a file, and folders in the file manager.

import { realpathSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { OS } from '../../../core/platform'
import { fail, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import { newestRun } from '../../common/record'
import { REPORT, REPORT_PATH, resultsOfRun, SHOTS_DIR, TRACES_DIR } from '../record/paths'
import { bringResults, readResult } from '../record/results'
import { store } from '../store'

/** The screenshot as a data URL. Null: there is none. */
export const screenshot = (projectId: string, key: string): Promise<Result<string | null>> =>
  store.use(projectId, async record => {
    const path = record.scenarios.find(each => each.key === key)?.screenshot
    const run = newestRun(record)
    if (!path || !run) return ok(null)
    // The results of another computer's run aren't here yet: they are brought out of the repository.
    const read = () => readResult(record, run.id, path)
    const picture = (await read()) ?? (await bringResults(record, run).then(read))
    return ok(picture && `data:image/png;base64,${Buffer.from(picture).toString('base64')}`)
  })

/** Lets the user save the report as a file, and answers its path. Null: they have closed the dialog. */
export const downloadReport = (projectId: string): Promise<Result<string | null>> =>
  store.use(projectId, async ({ report, reportText }) => {
    if (!report || reportText === null) {
      return fail('not_found', `There’s no ${REPORT} yet: run the validation first.`)
    }
    const path = await shell().dialogs.save({
      path: REPORT,
      filters: [{ name: 'Markdown', extensions: ['md'] }],
    })
    if (path) await writeFile(path, reportText)
    return ok(path)
  })

/** What can be shown in the file manager, with its path in the repository. */
const OUTPUTS: Record<string, string> = {
  report: REPORT_PATH,
  screenshots: SHOTS_DIR,
  traces: TRACES_DIR,
}

/**
 * The whole path, if it is really there and no link. A link in a repository may lead to a program, and opening it would start
 * that.
 */
function placeWithin(folder: string, path: string): string | null {
  try {
    const place = join(realpathSync(folder), path)
    return realpathSync(place) === place ? place : null
  } catch {
    return null
  }
}

/** Shows an output in the system's file manager. */
export const reveal = (projectId: string, output: string): Promise<Result<null>> =>
  store.use(projectId, async record => {
    const { checkout, project } = record
    const run = newestRun(record)
    if (!checkout) return fail('not_found', `The project isn’t checked out on ${OS.thisDevice}.`)
    if (!Object.hasOwn(OUTPUTS, output)) return fail('validation_failed', 'Unknown output.')
    const path = OUTPUTS[output]!
    // When the checkout is on another stage's branch, the results are still in the application's own folder.
    const places = [checkout.path, ...(run ? [resultsOfRun(project.id, run.id)] : [])]
    const place = places.flatMap(folder => placeWithin(folder, path) ?? []).at(0)
    if (!place) return fail('not_found', `There’s no ${path} on ${OS.thisDevice} yet.`)
    await (output === 'report' ? shell().system.reveal(place) : shell().system.openFolder(place))
    return ok(null)
  })
