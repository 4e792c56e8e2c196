// Runs the SonarQube scanner on the checkout, and shows its progress by what it prints.

import { access as canRead, readFile, rm } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { hostForContainer, type ScannerAccess, urlForContainer } from '../../../../connectors'
import { OS } from '../../../../core/platform'
import type { CheckContext } from '../../definition'
import { report } from '../../outcome'
import { readProperties } from '../../repository/detect'
import type { ReadyScanner, Scan } from '../docker/scanner'
import type { SonarProject } from './project'

export const SCANNER = {
  program: 'sonar-scanner',
  image: 'sonarsource/sonar-scanner-cli',
  mount: '/usr/src',
}

/** The scanner's folder for its own files, in the checkout. */
export const WORK_DIR = report('scannerwork')

const EXCLUSIONS = '**/node_modules/**,.vask/**,**/dist/**,**/build/**,**/out/**,**/coverage/**,**/*.min.js'
const COVERAGE = 'coverage/lcov.info'

/** How far a scan is, from 0 to 1. It never goes back. */
export class ScanProgress {
  value = 0.02
  /** How many of the scanner's sensors are done. Nobody knows how many there are. */
  sensors = 0

  /** Takes a line of the scanner's output. Answers whether that has moved the progress. */
  feed(line: string): boolean {
    const before = this.value
    const reached = PHASES.find(([said]) => said.test(line))?.[1](this)
    if (reached) this.value = Math.max(before, reached)
    return this.value !== before
  }
}

const PHASES: readonly [said: RegExp, reached: (progress: ScanProgress) => number][] = [
  [/Load global settings|Communicating with|Project root configuration/i, () => 0.05],
  [/Indexing files|Preprocessing files|files indexed/i, () => 0.15],
  // Each sensor takes a part of the way that is left, so that it never ends too early.
  [/Sensor .*\(done\)/i, progress => 0.2 + 0.5 * (1 - 0.85 ** ++progress.sensors)],
  [/Analysis report (?:generated|compressed)/i, () => 0.72],
  [/Analysis report uploaded|ANALYSIS SUCCESSFUL/i, () => 0.78],
]

export async function scan(
  context: CheckContext,
  access: ScannerAccess,
  { key, organization }: SonarProject,
  scanner: ReadyScanner,
): Promise<Scan> {
  const { repo, project, commit, progress } = context
  // The files of an earlier scan name an older analysis.
  await rm(join(repo.root, WORK_DIR), { recursive: true, force: true })

  const ownSettings = repo.sonarProperties ?? {}
  const hasCoverage = await canRead(join(repo.root, COVERAGE)).then(
    () => true,
    () => false,
  )
  // The scanner sends the text of the files to the server.
  const usersFiles = (await context.keptByUser()).map(path => inList(posix.relative(repo.dir, path)))
  const url = scanner.isInDocker ? urlForContainer(access.url) : access.url
  const settings: Record<string, string | null | undefined> = {
    // This goes before the repository's own settings: they may name another server, which must get neither the source nor the token.
    'sonar.host.url': url,
    ...(!ownSettings['sonar.projectKey'] && { 'sonar.projectKey': key, 'sonar.projectName': project.name }),
    'sonar.organization': ownSettings['sonar.organization'] ? null : organization,
    'sonar.sources': ownSettings['sonar.sources'] ? null : '.',
    'sonar.exclusions': [ownSettings['sonar.exclusions'] || EXCLUSIONS, ...usersFiles].join(),
    'sonar.test.exclusions': [ownSettings['sonar.test.exclusions'], ...usersFiles].filter(Boolean).join(),
    'sonar.working.directory': WORK_DIR,
    'sonar.projectVersion': commit?.sha.slice(0, 7),
    'sonar.javascript.lcov.reportPaths': hasCoverage ? COVERAGE : null,
  }

  const args = Object.entries(settings).flatMap(([name, value]) => (value ? [`-D${name}=${value}`] : []))

  const scanProgress = new ScanProgress()
  const showProgress = () => {
    const { value } = scanProgress
    progress(`${Math.round(value * 100)}%`, value)
  }
  showProgress()

  return scanner.scan(args, {
    // The command only has the names of these variables: every user of this computer can read a command, and the token is secret.
    env: { SONAR_HOST_URL: url, SONAR_TOKEN: access.token },
    docker: ['-e', 'SONAR_HOST_URL', '-e', 'SONAR_TOKEN', ...hostForContainer(access.url), ...asUser()],
    onLine: line => {
      if (scanProgress.feed(line)) showProgress()
    },
  })
}

/** The scanner separates values by commas. */
const inList = (path: string) => (/[,"]/.test(path) ? `"${path.replaceAll('"', '""')}"` : path)

/** On Linux, the image's own user isn't allowed to write into the checkout. */
const asUser = (): string[] =>
  OS.family === 'linux' ? ['--user', `${process.getuid?.()}:${process.getgid?.()}`] : []

/** The scanner's file about the analysis that it has sent. Empty: it has sent none. */
export const readReportTask = async (root: string): Promise<Record<string, string>> =>
  readProperties(await readFile(join(root, WORK_DIR, 'report-task.txt'), 'utf8').catch(() => ''))
