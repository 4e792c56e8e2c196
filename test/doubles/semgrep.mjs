// Semgrep: finds every "eval(" of a Python file, which is what the connection test plants.

import { readFileSync } from 'node:fs'

/** State: `version`. */
export default function semgrep({ args, state }) {
  const { version = '1.140.0' } = state.get()
  if (args[0] === '--version') return void console.log(version)
  if (args[0] === 'login') {
    console.log('Login enables additional proprietary Semgrep Registry rules.')
    console.log('Login at: https://semgrep.dev/login?cli-token=double')
    return void console.log('Saved API Token')
  }
  if (args[0] === 'scan' && args.at(-1) === 'target.py') {
    const [, id] = /id: (\S+)/.exec(readFileSync('rule.yaml', 'utf8'))
    const lines = readFileSync('target.py', 'utf8').split('\n')
    const found = lines.flatMap((line, at) =>
      line.includes('eval(') ? [{ check_id: id, start: { line: at + 1 } }] : [],
    )
    return void console.log(JSON.stringify({ version, results: found, errors: [] }))
  }
  console.error(`Error: No such command '${args[0]}'.`)
  return 2
}
