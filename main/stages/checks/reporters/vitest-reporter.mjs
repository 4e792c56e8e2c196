// Reports Vitest's results. Its versions have different interfaces for reporters.

import { save, textOf } from './save.cjs'

const STATUS = { pass: 'passed', fail: 'failed', skip: 'pending', todo: 'todo', skipped: 'pending' }

const messagesOf = (errors = []) => errors.map(textOf)

/** The names of the groups around a test, and its own. */
const namesOf = ({ type, name, parent }) => (type === 'module' ? [] : [...namesOf(parent), name])

export default class {
  /** Called by Vitest 1 and 2. */
  onFinished(files = [], errors = []) {
    const tests = []
    const all = errors.map(error => ({ message: textOf(error) }))
    const add = (task, file, names) => {
      const found = task.result?.errors
      if (!task.tasks) {
        return tests.push({
          file,
          fullName: [...names, task.name].join(' '),
          failureMessages: messagesOf(found),
          status: STATUS[task.result?.state ?? task.mode] ?? 'lost',
        })
      }
      for (const error of found ?? []) all.push({ file, message: textOf(error) })
      for (const each of task.tasks) add(each, file, task.filepath ? names : [...names, task.name])
    }
    for (const each of files) add(each, each.filepath, [])
    save(tests, all)
  }

  /** Called since version 3. Some versions also call `onFinished`, but before this, so that this report replaces the other. */
  onTestRunEnd(modules = [], errors = []) {
    const tests = []
    const all = errors.map(error => ({ message: textOf(error) }))
    for (const each of modules) {
      const file = each.moduleId
      for (const suite of [each, ...each.children.allSuites()]) {
        for (const error of suite.errors()) all.push({ file, message: textOf(error) })
      }
      for (const test of each.children.allTests()) {
        const { state, errors: found } = test.result()
        const status = STATUS[state] ?? (state === 'passed' || state === 'failed' ? state : 'lost')
        tests.push({
          file,
          fullName: namesOf(test).join(' '),
          status,
          failureMessages: messagesOf(found),
        })
      }
    }
    save(tests, all)
  }
}
