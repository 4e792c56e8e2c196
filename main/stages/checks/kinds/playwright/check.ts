// The check "Playwright": runs the product's own tests of its screens.

import { rm } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import { CHECKS } from '../../../../../common/checks'
import { stageCalled, stageOfKind } from '../../../../../common/stage-kinds'
import { capitalized } from '../../../../../common/texts'
import { readInside } from '../../../../git'
import { readablePaths } from '../../../build'
import type { CheckContext, CheckDefinition } from '../../definition'
import { configOf } from '../../outcome'
import type { CheckOutcome } from '../../records'
import { commandLine, localBin, versionOf } from '../../repository/commands'
import type { RepoFacts } from '../../repository/records'
import { inPackages } from '../in-packages'
import type { Look } from '../look'
import { type Attempt, judgeTests, messagesOf, noTests, REPORT, RESULTS } from './judge'
import { passedIn, readReport } from './report'
import { downloadBrowsers, foreignServerError } from './setup'

export const playwright: CheckDefinition = {
  key: 'playwright',
  name: CHECKS.playwright.name,
  toolId: 'playwright',
  tool: () => 'Playwright',
  queued: () => 'UI tests',
  run: context =>
    inPackages(context, {
      hasTools: async repo => (await programOf(repo)) !== null,
      look: async context =>
        (await runByTestCommand(context)) ?? runTests(context, (await programOf(context.repo))!),
      noneHasTools: noPlaywright,
      emptyLabel: 'Without UI tests',
    }),
}

/** Null: the package has no Playwright. */
const programOf = async (repo: RepoFacts) => (repo.playwrightConfig ? localBin(repo, 'playwright') : null)

/** The look at a package whose UI tests the check "Unit tests" has run already. Null: it hasn't. */
async function runByTestCommand(context: CheckContext): Promise<Look | null> {
  const { repo, testedByCommand } = context
  const config = repo.playwrightConfig!
  const tested = await testedByCommand()
  if (!tested.uiTests.includes(posix.join(repo.dir, config))) return null
  return {
    outcome: {
      // What an earlier attempt has found here counts as mended only when all of those tests pass.
      hasLooked: tested.hasPassed,
      status: 'passed',
      summary: `The test command runs them: see ${CHECKS.unit.name}`,
      tool: 'Playwright',
      findings: [],
      config: configOf(context, 'Playwright', { files: [config] }),
    },
    hasPassed: () => tested.hasPassed,
  }
}

/**
 * No test may be left out, whatever the settings say. A "test.only" would hide the others, even from the report: with it, the run fails. A
 * limit of failures, which would end the run early, is lifted.
 */
const ALL_TESTS = ['--forbid-only', '--max-failures=0']

async function runTests(context: CheckContext, program: string): Promise<Look> {
  const { repo, reports, env, timeoutMs, signal, exec } = context
  const reportFile = join(reports, REPORT)
  const results = join(reports, RESULTS)
  const args = ['test', '--reporter=list,json', `--output=${results}`, ...ALL_TESTS]
  const options = {
    timeoutMs,
    env: { ...env, PLAYWRIGHT_JSON_OUTPUT_FILE: reportFile, PLAYWRIGHT_JSON_OUTPUT_NAME: reportFile },
  }
  const configText = (await readInside(repo.root, repo.playwrightConfig!).catch(() => null)) ?? ''
  const attempt = async (): Promise<Attempt> => {
    for (const path of [reportFile, results]) await rm(path, { recursive: true, force: true })
    const result = await exec(program, args, options)
    const report = await readReport(reportFile)
    // Playwright may have tested another program, which already ran at the app's address.
    const serverError = report && (await foreignServerError(report, configText, signal))
    return { result, report: serverError ? { ...report, errors: [...report.errors, serverError] } : report }
  }

  const versionRequest = versionOf(context, program)
  let lastAttempt = await attempt()
  if (await downloadBrowsers(context, program, messagesOf(lastAttempt))) lastAttempt = await attempt()

  const version = await versionRequest
  const outcome: CheckOutcome = {
    tool: 'Playwright',
    config: configOf(context, version ? `Playwright ${version}` : 'Playwright', {
      version,
      command: commandLine(program, args),
      files: [repo.playwrightConfig!],
    }),
    ...(await judgeTests(lastAttempt, repo.root)),
  }
  return { outcome, ...(lastAttempt.report && { hasPassed: passedIn(lastAttempt.report) }) }
}

async function noPlaywright(context: CheckContext): Promise<CheckOutcome> {
  const { repo, featuresDocs, project } = context
  const features = (await readablePaths(repo.root, featuresDocs))[0] ?? featuresDocs[0] ?? 'PRODUCT.md'
  const screens = stageOfKind(project.stages, 'screen_flow')
    ? 'the screens in .vask/design/screens.json and '
    : ''
  return {
    ...noTests(
      'No Playwright tests in the repository',
      `Fix adds @playwright/test with smoke tests for ${screens}the main flows in ${basename(features)}. ${capitalized(stageCalled(project.stages, 'validation'))} builds on them.`,
    ),
    tool: 'Playwright',
    config: configOf(context, 'Playwright', {
      settings: [{ label: 'Looked for', value: 'playwright.config.* and @playwright/test' }],
    }),
  }
}
