// The SonarQube scanner. It takes its settings where the real one does, and afterwards leaves the file that tells of
// the analysis. But it analyses nothing: it counts the lines of code, and sends the SonarQube double
// (`sonarqube-analyses.ts`) that figure with its settings, in a form that only the two know. What is found, a test says
// there.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { filesIn } from './semgrep.mjs'

const PROPERTIES_FILE = 'sonar-project.properties'

export default async function scanner({ args }) {
  const settings = settingsFrom(args)
  const project = settings['sonar.projectKey']
  // This is how containers call the machine that they run on.
  const url = settings['sonar.host.url'].replace('host.docker.internal', '127.0.0.1')
  console.log(`INFO  Communicating with ${url}`)
  console.log(
    'INFO  Sensor JavaScript analysis [javascript]\nINFO  Sensor JavaScript analysis (done) | time=2ms',
  )

  const answer = await fetch(`${url}/api/ce/submit`, {
    method: 'POST',
    headers: { authorization: `Bearer ${process.env.SONAR_TOKEN}`, 'content-type': 'application/json' },
    body: JSON.stringify({ project, settings, lines: countLines(settings['sonar.sources']) }),
  })
  if (!answer.ok) {
    const { errors } = await answer.json().catch(() => ({ errors: [{ msg: `HTTP ${answer.status}` }] }))
    console.error(`ERROR: ${errors[0].msg}`)
    console.error('ERROR: Re-run SonarScanner using the -X switch to enable full debug logging.')
    return 1
  }
  const { taskId } = await answer.json()
  console.log('INFO  Analysis report uploaded in 12ms\nINFO  ANALYSIS SUCCESSFUL')

  const folder = settings['sonar.working.directory']
  mkdirSync(folder, { recursive: true })
  writeFileSync(
    join(folder, 'report-task.txt'),
    `projectKey=${project}\nserverUrl=${url}\nceTaskId=${taskId}\n`,
  )
}

/** The command line (`-Dsonar.sources=src`) goes before the project's own file, and that before the environment. */
function settingsFrom(args) {
  const lines = existsSync(PROPERTIES_FILE) ? readFileSync(PROPERTIES_FILE, 'utf8').split('\n') : []
  return {
    'sonar.host.url': process.env.SONAR_HOST_URL,
    ...Object.fromEntries(lines.filter(line => line.includes('=')).map(settingOf)),
    ...Object.fromEntries(args.map(arg => settingOf(arg.replace(/^-D/, '')))),
  }
}

const settingOf = text => {
  const equals = text.indexOf('=')
  return [text.slice(0, equals).trim(), text.slice(equals + 1).trim()]
}

/** Lines that aren't empty, in files of JavaScript and TypeScript: the scanner knows no other language. */
const countLines = folder =>
  filesIn(folder)
    .filter(path => /\.[cm]?[jt]sx?$/.test(path))
    .flatMap(path => readFileSync(path, 'utf8').split('\n'))
    .filter(line => line.trim()).length
