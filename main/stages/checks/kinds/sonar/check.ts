// The check "SonarQube": has the user's SonarQube analyse the product, and reports its results.

import { CHECKS } from '../../../../../common/checks'
import { MISSING_RULE, SETUP_RULE } from '../../../../../common/finding-rules'
import { type ScannerAccess, scannerAccess } from '../../../../connectors'
import { OS } from '../../../../core/platform'
import { redact } from '../../../../core/process'
import type { CheckContext, CheckDefinition } from '../../definition'
import { finding, setupFinding } from '../../findings/finding'
import { minutesText, tail } from '../../findings/words'
import { configOf, singleFinding } from '../../outcome'
import type { CheckOutcome } from '../../records'
import { findScanner, type Scan } from '../docker/scanner'
import { untilProcessed } from './analysis'
import { judgeResults, type Pages, pagesOf } from './judge'
import { findForbiddenSetting, SETTINGS_FILE } from './own-settings'
import { ensureProject, projectOf, type Refusal, type SonarProject } from './project'
import { readResults } from './results'
import { readReportTask, SCANNER, scan, WORK_DIR } from './scan'

/**
 * Everything after the access check happens in `analyse`, in a fixed order: settings file,
 * project, scanner, scan, wait, results. Each step before the results can end the check early with
 * a single finding, so later steps may rely on the earlier ones having succeeded.
 */
export const sonarqube: CheckDefinition = {
  key: 'sonarqube',
  name: CHECKS.sonarqube.name,
  toolId: 'sonarqube',
  tool: () => 'SonarQube',
  queued: () => 'Quality gate',
  async run(context) {
    // Without access nothing else runs: no project is created and no scanner is looked for, and
    // the only finding says that SonarQube isn't connected.
    const access = await scannerAccess()
    const outcome = access
      ? await analyse(context, access)
      : setupProblem({
          what: 'sonarqube',
          title: 'SonarQube isn’t connected',
          hint: 'Connect SonarQube (Cloud or Server) in Integrations, then run the check again.',
        })
    // The outcome is spread last, so the fuller `config` that `analyse` builds once a scan has run
    // replaces the bare one here. Outcomes from before the scan keep the bare one.
    return {
      tool: 'SonarQube',
      config: configOf(context, 'SonarQube'),
      ...outcome,
    }
  },
}

/**
 * Four fields are required and the rest may be left out, which lets the early exits be built
 * without `config` or `output`. The caller `run` fills in `tool` and a default `config`.
 */
type Verdict = Pick<CheckOutcome, 'hasLooked' | 'status' | 'summary' | 'findings'> & Partial<CheckOutcome>

/** The outcome when the reason lies in this computer or SonarQube, and not in the code. */
const setupProblem = ({ what, title, hint }: Refusal): Verdict =>
  singleFinding(setupFinding(what, title, hint), 'failed')

async function analyse(context: CheckContext, access: ScannerAccess): Promise<Verdict> {
  const { repo, log } = context
  const project = projectOf(context, access)
  const { key, organization } = project
  // Has to come before the scan, because the scanner reads that file itself. Coming before
  // `ensureProject` too, a refused setting leaves nothing behind on SonarQube.
  const forbiddenSetting = await findForbiddenSetting(repo.root)
  if (forbiddenSetting) return settingRefused(forbiddenSetting)
  log(`Project ${key} on ${access.label} (${access.url})`)
  // Null means that the project exists, so the scan may go on. A scan sent under an unknown key
  // could otherwise have SonarQube create the project with its default visibility.
  const refusal = await ensureProject(context, access, project)
  if (refusal) return setupProblem(refusal)
  const scanner = await findScanner(context, SCANNER)
  // A null label means that neither way of running the scanner was found. The check also narrows
  // the type, so `scanner.label` is a string in the settings below.
  if (scanner.label === null) return setupProblem(noScanner(scanner.hasDocker))

  const scanned = await scan(context, access, project, scanner)
  // Built before the exit code is looked at, so a failed scan shows its command and settings just
  // as a successful one does.
  const config = configOf(context, 'SonarQube', {
    command: scanned.command,
    files: repo.sonarProperties ? [SETTINGS_FILE] : [],
    settings: [
      { label: 'Instance', value: `${access.label} · ${access.url}` },
      ...(organization ? [{ label: 'Organization', value: organization }] : []),
      { label: 'Project key', value: key },
      { label: 'Scanner', value: scanner.label },
      {
        label: 'Reported',
        value: 'Quality gate, issues of medium severity and up, security hotspots to review',
      },
    ],
  })
  if (scanned.result.code !== 0) return { ...scanFailed(context, scanned), config }
  return { config, ...(await resultsOf(context, access, project)) }
}

/** Waits for SonarQube's results of the analysis that the scanner has sent. */
async function resultsOf(
  context: CheckContext,
  access: ScannerAccess,
  project: SonarProject,
): Promise<Verdict> {
  const { repo, signal, progress } = context
  const pages = pagesOf(access.url, project.key)
  // Shared by every return below, so the link to the dashboard is there even when no results could
  // be read.
  const output = { links: [{ label: 'SonarQube dashboard', url: pages.dashboard }] }
  // The scan leaves a report in the repository with the id of SonarQube's background task. An exit
  // code of 0 doesn't prove that something was sent, so a missing id ends the check here.
  const { ceTaskId } = await readReportTask(repo.root)
  if (!ceTaskId) return { output, ...setupProblem(NOTHING_SENT) }
  const processed = await untilProcessed(context, access, ceTaskId)
  // A lost task tells nothing about the code, so it becomes a setup finding. A refused one, below,
  // becomes an ordinary finding of high severity with SonarQube's own error message as its
  // snippet.
  if (processed.is === 'lost') return { output, ...setupProblem(noResult(processed.why, pages)) }
  if (processed.is === 'refused') {
    const title = 'SonarQube couldn’t process the analysis'
    const fixHint = `Open the project in SonarQube for details: ${pages.dashboard}`
    const problem = finding({ severity: 'high', title, rule: 'sonar.ce', snippet: processed.why, fixHint })
    return { output, ...singleFinding(problem, 'failed') }
  }

  // Waiting never moves the progress beyond 95%, so this step still goes forward.
  progress('99%', 0.99)
  // When any request for the results fails, the whole verdict is given up for one finding. A
  // partial set could pass for a good result.
  try {
    const results = await readResults(access, project, processed.analysisId, signal)
    // `stats` is taken out because it belongs under `output`, while the other fields go straight
    // into the outcome.
    const { stats, ...verdict } = judgeResults(results, pages)
    const files = [{ label: 'Scanner work folder', path: WORK_DIR }]
    const judged = { hasLooked: true, ...verdict, output: { ...output, stats, files } }
    // A missing `ncloc` gives NaN, and NaN > 0 is false, so the findings decide then. With `ncloc`
    // at "0" and one hotspot the code counts as seen; with "0" and no finding it doesn't.
    const hasSeenCode = Number(results.measures.ncloc) > 0 || verdict.findings.length > 0
    // Spread last, `nothingAnalysed` overrides `hasLooked`, `status`, `summary` and `findings`,
    // which turns a "passed" into "needs_review". The stats and links of `judged` stay.
    return hasSeenCode ? judged : { ...judged, ...nothingAnalysed() }
  } catch (error) {
    return { output, ...setupProblem(noResult((error as Error).message, pages)) }
  }
}

/** All files are excluded, or in languages that SonarQube doesn't know. Its quality gate passes then, which says nothing. */
const nothingAnalysed = (): Verdict => ({
  hasLooked: false,
  status: 'needs_review',
  summary: 'SonarQube found no code',
  findings: [
    finding({
      severity: 'medium',
      title: 'SonarQube looks at no file of the product',
      rule: `${MISSING_RULE}.sonarqube`,
      fixHint:
        'All files are excluded (sonar.sources, sonar.exclusions, .gitignore), or in languages that it doesn’t analyse.',
    }),
  ],
})

/**
 * Unlike a setup problem, this finding names the file, since the cause lies in the repository and
 * can be removed there.
 */
const settingRefused = (setting: string): Verdict => {
  const title = `${SETTINGS_FILE} may not set ${setting}`
  const fixHint =
    'It could lead the source, or the token for SonarQube, to somebody else. Remove it; what this computer needs stands in its own environment.'
  return singleFinding(
    finding({ severity: 'high', title, file: SETTINGS_FILE, rule: 'sonar.scan', fixHint }),
    'failed',
  )
}

const NOTHING_SENT: Refusal = {
  what: 'sonarqube.scan',
  title: 'The SonarQube scanner has sent no analysis',
  hint: 'It ended without an error all the same: the log has its output.',
}

/** The scan went through, but SonarQube doesn't tell its results. */
const noResult = (why: string, { dashboard }: Pages): Refusal => ({
  what: 'sonarqube.result',
  title: 'SonarQube gave no complete result',
  hint: `${why.replace(/\.$/, '')}. Run the check again, or look at ${dashboard}`,
})

/**
 * `hasDocker` tells apart two cases: Docker is there but can't be used yet, so starting it is
 * enough, or it has to be installed first.
 */
const noScanner = (hasDocker: boolean): Refusal => ({
  what: 'sonar-scanner',
  title: `No SonarQube scanner on ${OS.thisDevice}`,
  hint: hasDocker
    ? 'Start Docker (Plovin runs the sonarsource/sonar-scanner-cli image), or install the scanner with `brew install sonar-scanner`.'
    : 'Install Docker Desktop, or the scanner with `brew install sonar-scanner`, then run the check again.',
})

/** Without settings for the scan, the repository can't be the reason, so no agent is asked to fix that. */
function scanFailed({ repo, timeoutMs }: CheckContext, { result, wasNotStarted }: Scan): Verdict {
  const output = `${result.stdout}\n${result.stderr}`
  const reason = errorIn(output)
  const title = 'The SonarQube scan failed'
  // The rule decides who is asked to act. With sonar properties in the repository and a scanner
  // that did start, it is "sonar.scan"; in the other cases it is a setup rule. A timeout changes
  // only the summary, and a missing reason leaves the plain title.
  return {
    hasLooked: false,
    status: 'failed',
    summary: result.timedOut ? `The scan didn’t finish in ${minutesText(timeoutMs)}` : title,
    findings: [
      finding({
        severity: 'high',
        title: reason ? `${title}: ${reason}` : title,
        rule: repo.sonarProperties && !wasNotStarted ? 'sonar.scan' : `${SETUP_RULE}.sonarqube.scan`,
        snippet: tail(redact(output)),
        fixHint: 'The log has the scanner’s output.',
      }),
    ],
  }
}

/** The last error in the scanner's output, without its advice to run it again with "-X". */
const errorIn = (output: string): string | undefined =>
  [...output.matchAll(/\bERROR\b\]?:?[ \t]*(.*)/g)]
    .map(([, text]) => text!.trim())
    .findLast(text => text && !text.includes('-X switch'))
