// A reporter for `node --test` that prints nothing.

import { save, textOf } from './save.cjs'

const tests = []
// Where the run is forced to end, nobody waits for the last events.
process.on('exit', () => save(tests))

export default async function* (source) {
  for await (const { type, data } of source) {
    if ((type !== 'test:pass' && type !== 'test:fail') || data.details?.type === 'suite') continue
    const isLeft = data.skip !== undefined || data.todo !== undefined
    const { error } = data.details ?? {}
    tests.push({
      ...{ file: data.file, fullName: data.name, location: { line: data.line } },
      status: isLeft ? 'pending' : type === 'test:pass' ? 'passed' : 'failed',
      failureMessages: error ? [textOf(error.cause ?? error)] : [],
    })
  }
  yield ''
}
