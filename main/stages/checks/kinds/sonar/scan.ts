// Runs the SonarQube scanner on the checkout, and follows it by what it prints.

import { access as canRead, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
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

export const WORK_DIR = report('scannerwork')

const EXCLUSIONS = '**/node_modules/**,.vask/**,**/dist/**,**/build/**,**/out/**,**/coverage/**,**/*.min.js'
const COVERAGE = 'coverage/lcov.info'

/** How far a scan is, from 0 to 1. It never goes back. */
export class ScanProgress {
  value = 0.02
  sensors = 0

  /** Whether the line has moved it. */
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
  // What an earlier scan has told of itself is about other code.
  await rm(join(repo.root, WORK_DIR), { recursive: true, force: true })
  const own = repo.sonarProperties ?? {}
  const hasCoverage = await canRead(join(repo.root, COVERAGE)).then(
    () => true,
    () => false,
  )
  const url = scanner.isInDocker ? urlForContainer(access.url) : access.url
  const settings: Record<string, string | null | undefined> = {
    // The repository may name another server, which must get neither the source nor the token.
    'sonar.host.url': url,
    ...(!own['sonar.projectKey'] && { 'sonar.projectKey': key, 'sonar.projectName': project.name }),
    'sonar.organization': own['sonar.organization'] ? null : organization,
    'sonar.sources': own['sonar.sources'] ? null : '.',
    'sonar.exclusions': own['sonar.exclusions'] ? null : EXCLUSIONS,
    'sonar.working.directory': WORK_DIR,
    'sonar.projectVersion': commit?.sha.slice(0, 7),
    'sonar.javascript.lcov.reportPaths': hasCoverage ? COVERAGE : null,
  }
  const args = Object.entries(settings).flatMap(([name, value]) => (value ? [`-D${name}=${value}`] : []))
  const at = new ScanProgress()
  const show = () => progress(`${Math.round(at.value * 100)}%`, at.value)
  show()
  return scanner.scan(args, {
    // By their names alone: everybody on this machine can read a command.
    env: { SONAR_HOST_URL: url, SONAR_TOKEN: access.token },
    docker: ['-e', 'SONAR_HOST_URL', '-e', 'SONAR_TOKEN', ...hostForContainer(access.url), ...asUser()],
    onLine: line => {
      if (at.feed(line)) show()
    },
  })
}

/** The image has a user of its own, who may not write into a checkout on Linux. */
const asUser = (): string[] =>
  OS.family === 'linux' ? ['--user', `${process.getuid?.()}:${process.getgid?.()}`] : []

/** What the scanner tells of the analysis that it has sent. */
export const readReportTask = async (root: string): Promise<Record<string, string>> =>
  readProperties(await readFile(join(root, WORK_DIR, 'report-task.txt'), 'utf8').catch(() => ''))
