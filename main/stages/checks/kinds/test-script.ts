// The unit tests by the product's "test" script, whatever that runs: what it prints has to show that something did.

import { readInside } from '../../../git'
import { plural } from '../../common/text'
import type { CheckContext } from '../definition'
import type { CheckConfig, CheckOutcome } from '../records'
import type { RepoFacts } from '../repository/records'
import { type Figures, figuresIn } from './figures'
import { runsIn } from './in-packages'
import type { Look } from './languages'
import { noneRan, noTests, nothing } from './no-tests'
import { failedRun, scriptOutcome } from './script'

export async function byScript(context: CheckContext): Promise<Look> {
  const { repo } = context
  const tool = `${repo.node!.pm} test`
  const text = repo.node!.scripts.test!
  const { outcome, printed } = await scriptOutcome(context, 'test', {
    ...{ tool, passed: 'The test script passed', failed: 'The test script failed' },
    hint: 'The log has the test runner’s output.',
  })
  const covers: Look['covers'] = part => runsIn(part, text, printed)
  const figures = figuresIn(printed)
  if (outcome.status !== 'passed') return { outcome, covers, printed }
  if (figures?.failed) return { outcome: hiddenFailures(outcome, figures, text, printed), covers, printed }
  if (figures?.passed && figuresIn(await counted(repo, printed))?.passed)
    // It may not name the tests: all that are still there have passed.
    return { outcome, covers, printed, hasPassed: (_, hasMoved) => !hasMoved }
  const { config, output } = outcome
  const none =
    !figures?.passed && (NONE.test(printed) || figures)
      ? noneRan(tool, config, figures?.tests ?? 0)
      : noSign(tool, config, text)
  return nothing({ ...none, output })
}

/** Without the lines that stand in the scripts themselves, or in the files that they run: nobody has counted anything for those. */
async function counted({ root, node }: RepoFacts, printed: string): Promise<string> {
  const scripts = Object.values(node?.scripts ?? {})
  const words = new Set(
    scripts.flatMap(script => script.split(/[\s'"=]+/)).filter(word => word.includes('.')),
  )
  const files = await Promise.all([...words].map(path => readInside(root, path).catch(() => null)))
  const written = [...scripts, ...files].join('\n')
  return printed
    .split('\n')
    .filter(line => !written.includes(line.trim()))
    .join('\n')
}

/** As the runners say it. */
const NONE =
  /\bno tests? (?:files? found|ran\b|to run)|no tests? found|^[ \t]*0 passing\b|^[ \t]*Tests:? .*\b(?:skipped|todo)\b/im

/** "|| true" keeps them from ending the script. */
const hiddenFailures = (
  outcome: CheckOutcome,
  { failed }: Figures,
  script: string,
  printed: string,
): CheckOutcome => {
  const title = `${plural(failed, 'test')} failed, and the test script ends as if all had passed`
  const hint = `See “${script}” in package.json: what comes behind the test runner hides how it ended.`
  return {
    ...{ ...outcome, status: 'failed', summary: `${plural(failed, 'test')} failed`, sub: '1 finding' },
    findings: [failedRun(title, 'script.test', printed, hint)],
  }
}

const noSign = (tool: string, config: CheckConfig, script: string): CheckOutcome =>
  noTests(tool, config, {
    title: 'Nothing shows that a test ran',
    fixHint: `The test script (“${script}”) ended well, but its output has no results that Plovin knows. Fix has it run the tests with a runner that reports them. If it does run them, dismiss this: that counts for later runs, too.`,
  })
