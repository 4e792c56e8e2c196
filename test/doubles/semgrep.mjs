// Semgrep, with a single rule: it finds every "eval(", in one file or in all of a folder. It reads no rules; it only
// reports what it finds under the id of the first rule in the file that it is given. Its reports have the real form, as
// far as the application reads it. Nothing is asked over the network, also when somebody signs in.

import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { optionOf } from './agents/input.mjs'

/** The id of the finding when the rules come from Semgrep's registry, and not from a file. */
const REGISTRY_RULE = 'javascript.browser.security.eval-detected'

/**
 * State: `version`, `errors` (what a scan reports as its own errors), `code` (a scan's exit code: its report is there
 * all the same).
 */
export default function semgrep({ args, state }) {
  const { version = '1.140.0', code = 0, errors = [] } = state.get()
  if (args[0] === '--version') return void console.log(version)

  if (args[0] === 'login') {
    console.log('Login enables additional proprietary Semgrep Registry rules.')
    console.log('Login at: https://semgrep.dev/login?cli-token=double')
    return void console.log('Saved API Token')
  }

  if (args[0] === 'scan') {
    const rules = optionOf(args, '--config')
    const ruleId = existsSync(rules) ? firstIdIn(rules) : REGISTRY_RULE
    const scanned = args.at(-1) === '.' ? filesIn('.') : [args.at(-1)]
    const results = scanned.flatMap(path => findingsIn(path, ruleId))
    const report = JSON.stringify({ version, results, errors, paths: { scanned } })
    if (args.includes('--output')) writeFileSync(optionOf(args, '--output'), report)
    else console.log(report)
    return code
  }

  console.error(`Error: No such command '${args[0]}'.`)
  return 2
}

const firstIdIn = rules => /id: (\S+)/.exec(readFileSync(rules, 'utf8'))?.[1]

function findingsIn(path, ruleId) {
  const lines = readFileSync(path, 'utf8').split('\n')
  return lines.flatMap((line, index) =>
    line.includes('eval(') ? [findingOf(ruleId, { path, line, number: index + 1 })] : [],
  )
}

const findingOf = (check_id, { path, line, number }) => ({
  check_id,
  path,
  start: { line: number },
  extra: { severity: 'ERROR', message: 'Runs any text as code.', lines: line, metadata: {} },
})

/** The files that a scanner reads: neither hidden ones, such as rules, nor installed packages. */
export const filesIn = folder =>
  readdirSync(folder, { withFileTypes: true }).flatMap(entry => {
    const path = folder === '.' ? entry.name : `${folder}/${entry.name}`
    if (entry.name.startsWith('.') || entry.name === 'node_modules') return []
    return entry.isDirectory() ? filesIn(path) : [path]
  })
