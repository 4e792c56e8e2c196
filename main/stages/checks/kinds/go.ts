// Checks products in Go by the tools that come with the language: go test, go vet and go build.

import { devNull } from 'node:os'
import { posix } from 'node:path'
import { objectIn } from '../../../../common/json'
import { which } from '../../../core/process'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { hasFiles, lookByTool, missingTool, runTool } from './language-tools'
import type { Language, Look } from './look'
import { SUITE_RULE } from './lost-tests'
import type { TestRun } from './reported'
import type { ScriptRun } from './script'
import { verdictOn } from './test-verdict'

const GO_HINT = 'Install it from https://go.dev/dl/, then run the check again.'

/** 'main.go:2:8: example.com/b@v1.0.0: Get "https://…": dial tcp: lookup …: no such host' */
const NOT_FETCHED = /: Get "https?:.*": .*(?:dial tcp|no such host|timeout|TLS handshake)/m

/** Answers a look at once when Go or one of the product's modules is missing. */
async function runGo(
  context: CheckContext,
  args: string[],
  onLine?: (line: string) => void,
): Promise<ScriptRun | Look> {
  const file = await which('go', context.env)
  if (!file) return missingTool(context, 'go', GO_HINT)
  const ran = await runTool(context, { tool: `go ${args[0]}`, file, args, onLine })
  if (ran.result.code !== 0 && NOT_FETCHED.test(ran.output)) {
    const hint = 'Check the network, then run the check again.'
    return missingTool(context, 'go', hint, 'Go’s modules can’t be fetched')
  }
  return { ...ran, output: ran.output.replace(/^vet: /gm, '') }
}

// ── Tests ────────────────────────────────────────────────────────────────────────────────────────────────────────

/** A line of "go test -json". */
interface GoEvent {
  /** "run", "output", "pass", "fail", "skip" */
  Action?: string
  Package?: string
  /** "TestPay", or "TestPay/by_card" for a test within it. */
  Test?: string
  Output?: string
}

/** Some versions print the compiler's errors as plain text between the events. */
const eventIn = (line: string): GoEvent => objectIn<GoEvent>(line) ?? { Output: line }

export const goTest: Language = {
  isUsedIn: async context => context.repo.goModule !== null && hasFiles(context, '*_test.go'),
  async look(context) {
    const { log, repo } = context
    log('$ go test ./...', 'cmd')
    const events: GoEvent[] = []
    const ran = await runGo(context, ['test', '-json', './...'], line => {
      const event = eventIn(line)
      if (event.Test) events.push(event)
      if (event.Output?.trim()) log(event.Output.trimEnd())
    })
    if ('outcome' in ran) return ran

    const output = ran.output
      .split('\n')
      .map(line => eventIn(line).Output?.trimEnd() ?? '')
      .join('\n')
    const tests = events.length ? [testRunOf(events, repo.goModule ?? '')] : []
    // The other fields are for what only the tools of Node.js report.
    const reported = { tests, checkers: [], scripts: [], failedPrograms: [], watches: null }
    const look = await verdictOn(context, { ...ran, output, reported }, compilerErrors(output))
    // Go doesn't name the file of a test that has passed, so any finding of a Go file counts as fixed when it isn't reported again.
    return { ...look, hasPassed: ({ file }) => file?.endsWith('.go') ?? false }
  },
}

const STATUS: Record<string, string> = { pass: 'passed', fail: 'failed', skip: 'pending' }

/** Brings Go's events into the form that the test runners of Node.js report in. `module` is the product's module name. */
function testRunOf(events: readonly GoEvent[], module: string): TestRun {
  const eventsByTest = new Map<string, GoEvent[]>()
  for (const event of events) {
    // "TestPay/by_card" is reported as a part of "TestPay".
    const key = `${event.Package} ${event.Test!.split('/')[0]}`
    const eventsOfTest = eventsByTest.get(key) ?? []
    eventsOfTest.push(event)
    eventsByTest.set(key, eventsOfTest)
  }

  const testResults = Array.from(eventsByTest, ([key, eventsOfTest]) => {
    const [packagePath = '', name = ''] = key.split(' ')
    const printed = eventsOfTest.flatMap(({ Output }) =>
      Output && !/^\s*(?:===|---) /.test(Output) ? Output.trim() : [],
    )
    const message = printed.join('\n')
    const [, file = '', line] = /([\w.-]+_test\.go):(\d+): /.exec(message) ?? []
    const lastEvent = eventsOfTest.findLast(({ Test, Action = '' }) => Test === name && Action in STATUS)
    const status = STATUS[lastEvent?.Action ?? ''] ?? 'lost'
    const test = {
      fullName: name,
      status,
      failureMessages: [message],
      location: { line: Number(line) },
    }
    const folder = packagePath.slice(module.length + 1)
    return { name: posix.join(folder, file), status, assertionResults: [test] }
  })
  return { tool: 'go test', version: null, testResults, errors: [], isDone: true }
}

/** Errors that begin a line, without an indent, are the compiler's. The tests of that package couldn't run then. */
const compilerErrors = (output: string): Found[] =>
  Array.from(output.matchAll(/^(?:\.\/)?([\w./-]+\.go):(\d+):\d+: (.+)$/gm), ([, file, line, title = '']) =>
    finding({ severity: 'high', title, file, line: Number(line), rule: SUITE_RULE }),
  )

// ── Vet and build ────────────────────────────────────────────────────────────────────────────────────────────────

const goCommand = (args: string[], success: string): Language => ({
  isUsedIn: ({ repo }) => repo.goModule !== null,
  async look(context) {
    const ran = await runGo(context, args)
    return 'outcome' in ran ? ran : lookByTool(context, `go ${args[0]}`, success, ran)
  },
})

export const goVet = goCommand(['vet', './...'], 'found no problems')

/** Only shows whether the product builds: the programs are thrown away. */
export const goBuild = goCommand(['build', '-o', devNull, './...'], 'passed')
