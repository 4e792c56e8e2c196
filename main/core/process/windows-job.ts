// Keeps together all that a program starts on Windows, in a "job" of the system. Processes belong to a job even when the one
// that has started them is gone. Without it nothing would tell where they come from.

import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { powershell, runBeside } from '../../shell/run'

/**
 * Puts the program into a job, with all that it has started by then, and waits for the end of its input, which also comes when
 * this application is ended. Then it ends everything in the job. Programs that ask to leave the job may do so (0x800).
 *
 * Only processes that are younger than their parent get in. Others have the number of another process as their parent's: the
 * desktop, for example, was started by one that is gone, and whose number the program may have been given.
 */
const SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -Namespace Plovin -Name Job -MemberDefinition @'
[DllImport("kernel32.dll")] public static extern IntPtr CreateJobObject(IntPtr security, IntPtr name);
[DllImport("kernel32.dll")] public static extern bool SetInformationJobObject(IntPtr job, int kind, byte[] limits, int length);
[DllImport("kernel32.dll")] public static extern bool AssignProcessToJobObject(IntPtr job, IntPtr process);
[DllImport("kernel32.dll")] public static extern bool TerminateJobObject(IntPtr job, uint code);
'@
$job = [Plovin.Job]::CreateJobObject([IntPtr]::Zero, [IntPtr]::Zero)
$limits = New-Object byte[] 64
[BitConverter]::GetBytes(0x800).CopyTo($limits, 16)
[void][Plovin.Job]::SetInformationJobObject($job, 2, $limits, 64)
$began = (Get-Process -Id $PID).StartTime
$found = @(Get-CimInstance Win32_Process -Filter "ProcessId = $env:PLOVIN_PROGRAM" | Where-Object { $_.CreationDate -lt $began })
for ($at = 0; $at -lt $found.Count; $at++) {
  $one = $found[$at]
  $process = Get-Process -Id $one.ProcessId -ErrorAction SilentlyContinue
  if ($process) { [void][Plovin.Job]::AssignProcessToJobObject($job, $process.Handle) }
  $started = Get-CimInstance Win32_Process -Filter "ParentProcessId = $($one.ProcessId)"
  $found += @($started | Where-Object { $_.CreationDate -ge $one.CreationDate })
}
[void][Console]::In.ReadToEnd()
[void][Plovin.Job]::TerminateJobObject($job, 1)`

/** How long ending the job may take. */
const ENDS_MS = 5000

/** A program gets a job only after so long: making one takes a second of work, and most programs are through by then. */
const JOB_AFTER_MS = 2000

/** The function that it answers ends the program with all that it has started. */
export function windowsJob(pid: number): () => Promise<unknown> {
  let end = (): Promise<unknown> => Promise.resolve()
  const jobTimer = setTimeout(() => {
    const keeper = runBeside(powershell(SCRIPT, { PLOVIN_PROGRAM: String(pid) }))
    const keeperExit = once(keeper, 'exit').catch(() => {})
    end = () => {
      keeper.stdin?.end()
      return Promise.race([keeperExit, sleep(ENDS_MS, undefined, { ref: false })])
    }
  }, JOB_AFTER_MS)
  return () => {
    clearTimeout(jobTimer)
    return end()
  }
}
