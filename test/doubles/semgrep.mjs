// Semgrep: finds every "eval(", in the file that the connection test plants and in a whole repository.

import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'

const REGISTERED = 'javascript.browser.security.eval-detected'

/** State: `version`; `errors` of a scan; `code`, with which one ends whose report is there all the same. */
export default function semgrep({ args, state }) {
  const { version = '1.140.0', code = 0, errors = [] } = state.get()
  if (args[0] === '--version') return void console.log(version)
  if (args[0] === 'login') {
    console.log('Login enables additional proprietary Semgrep Registry rules.')
    console.log('Login at: https://semgrep.dev/login?cli-token=double')
    return void console.log('Saved API Token')
  }
  if (args[0] === 'scan') {
    const option = name => args[args.indexOf(name) + 1]
    const rules = option('--config')
    const id = existsSync(rules) ? /id: (\S+)/.exec(readFileSync(rules, 'utf8'))?.[1] : REGISTERED
    const scanned = args.at(-1) === '.' ? filesIn('.') : [args.at(-1)]
    const results = scanned.flatMap(path =>
      readFileSync(path, 'utf8')
        .split('\n')
        .flatMap((line, at) => (line.includes('eval(') ? [resultOf(id, path, line, at + 1)] : [])),
    )
    const report = JSON.stringify({ version, results, errors, paths: { scanned } })
    if (args.includes('--output')) writeFileSync(option('--output'), report)
    else console.log(report)
    return code
  }
  console.error(`Error: No such command '${args[0]}'.`)
  return 2
}

const resultOf = (check_id, path, line, number) => ({
  check_id,
  path,
  start: { line: number },
  extra: { severity: 'ERROR', message: 'Runs any text as code.', lines: line, metadata: {} },
})

/** Rules and whatever else is hidden are no code. */
export const filesIn = folder =>
  readdirSync(folder, { withFileTypes: true }).flatMap(entry => {
    const path = folder === '.' ? entry.name : `${folder}/${entry.name}`
    if (entry.name.startsWith('.') || entry.name === 'node_modules') return []
    return entry.isDirectory() ? filesIn(path) : [path]
  })
