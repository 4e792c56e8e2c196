/** Tests the connections of tools from their table: of one tool, or of all connected ones. */
import { useState } from 'react'
import { ask } from '../ui/data'
import type { IntegrationRow } from './catalog'

interface TestNotice {
  ok: boolean
  title: string
  text: string
}

interface Outcome {
  name: string
  ok: boolean
  message: string
}

/** `onChanged` is called after the tests: the workspace notes how each one went. */
export function useConnectionTests(rows: IntegrationRow[], onChanged: () => void) {
  // The id of the tool under test. It falls back to null between two tools of a full run, so
  // `testingAll` is what spans the whole run.
  const [testing, setTesting] = useState<string | null>(null)
  const [testingAll, setTestingAll] = useState(false)
  const [notice, setNotice] = useState<TestNotice | null>(null)

  // There are two ways to fail: the request itself gets an error, or it succeeds and its data says
  // that the test failed. Both become an outcome with `ok: false`, so one failed request doesn't
  // end a full run.
  async function test(toolId: string): Promise<Outcome> {
    setTesting(toolId)
    const result = await ask(() => window.plovin!.integrations.testConnection(toolId))
    setTesting(null)
    const name = rows.find(row => row.toolId === toolId)?.name ?? toolId
    return { name, ...(result.ok ? result.data : { ok: false, message: result.error.message }) }
  }

  return {
    testing,
    testingAll,
    notice,
    dismiss: () => setNotice(null),
    async testOne(toolId: string) {
      // The last result goes first, so that it doesn't stand there while the new test runs.
      setNotice(null)
      const { name, ok, message } = await test(toolId)
      setNotice({ ok, title: `${name} ${ok ? 'passed' : 'failed'}`, text: message })
      onChanged()
    },
    /** One after the other, since the tests start programs on this computer. */
    async testAll() {
      setTestingAll(true)
      setNotice(null)
      const outcomes: Outcome[] = []
      for (const { toolId, setup, status } of rows) {
        // Tools with an expiring token or an unreachable service are tested too; only disconnected
        // ones and those without a setup are passed over.
        if (setup && status !== 'disconnected') outcomes.push(await test(toolId))
      }
      setTestingAll(false)
      setNotice(testsNotice(outcomes))
      onChanged()
    },
  }
}

export function testsNotice(outcomes: Outcome[]): TestNotice {
  // Has to come before the count of failures: an empty list has none, and would read "All 0
  // passed".
  if (!outcomes.length) {
    return {
      ok: false,
      title: 'Nothing to test yet',
      text: 'Connect a tool first: only connected tools are tested.',
    }
  }

  const failures = outcomes.filter(({ ok }) => !ok)
  if (failures.length) {
    // With three outcomes and one failure the title is "1 of 3 failed", and the text quotes only
    // the failed tool.
    return {
      ok: false,
      title: `${failures.length} of ${outcomes.length} failed`,
      text: failures.map(({ name, message }) => `${name}: ${message}`).join(' · '),
    }
  }
  return {
    ok: true,
    title: outcomes.length === 1 ? 'Passed' : `All ${outcomes.length} passed`,
    text: outcomes.map(({ name }) => name).join(', '),
  }
}
