// Keeps together on Windows what a program starts, as a job of the system: its processes belong to it also when whoever has
// started them is gone, and no name or variable tells where they come from.

import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { powershell, runBeside } from '../../shell/run'

/**
 * The program may have started others before it is in the job. Whoever asks to leave a job may (0x800). At the end of its
 * input, which also comes when this application is ended, everything in the job is ended. So nothing may get in that was there
 * before: the desktop, for one, names a parent that has gone, whose number any later program may have.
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

const ENDS_MS = 5000

/** Making a job takes a second of work. Most programs are through by then, and leave nothing. */
const LATE_MS = 2000

/** Gives the step that ends the program with all that it has started. */
export function windowsJob(pid: number): () => Promise<unknown> {
  let end = (): Promise<unknown> => Promise.resolve()
  const late = setTimeout(() => {
    const keeper = runBeside(powershell(SCRIPT, { PLOVIN_PROGRAM: String(pid) }))
    const ended = once(keeper, 'exit').catch(() => {})
    end = () => {
      keeper.stdin?.end()
      return Promise.race([ended, sleep(ENDS_MS, undefined, { ref: false })])
    }
  }, LATE_MS)
  return () => {
    clearTimeout(late)
    return end()
  }
}
