// For the tests of what works in Pen.dev: the application, not opened yet, and a project's checkout.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { installPenDev } from '../../../../test/doubles/pen-dev'
import { loadConfig, setConfig } from '../../../core/config'
import { gitProject } from '../../../git/for-tests'
import { testTools } from '../../../integrations/for-tests'
import type { LivePen, PenFile } from './records'

/**
 * Has to be called within a test, as onTestFinished closes the double when that test ends. The
 * configuration points at the new folder for applications before the double is installed there.
 */
export function testPen() {
  const { folder } = testTools()
  const appsDir = join(folder, 'apps')
  mkdirSync(appsDir)
  setConfig(loadConfig({ PLOVIN_APPS_DIR: appsDir, PLOVIN_SHELL_ENV: 'inherit' }))
  const pen = installPenDev(appsDir)
  onTestFinished(() => pen.close())
  const project = gitProject()
  const file = (live: LivePen | null = null, uploaded: string | null = null): PenFile => ({
    checkout: project.path,
    projectId: 'p1',
    live,
    // A function, because ensurePenFile asks for the upload only when it finds no design file to
    // read.
    uploaded: async () => uploaded,
  })
  return { pen, project, file, folder }
}
