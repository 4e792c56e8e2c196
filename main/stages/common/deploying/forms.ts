// The forms of what records of deployments name. Others may have written them, and what stands there goes into commands for a host.

import { z } from 'zod'

/** Hosts may have a name of their own in this computer's settings. */
export const Place = z.string().regex(/^[A-Za-z\d:][\w.:-]{0,252}$/)
export const Port = z.int().min(1).max(65_535)
export const HostPorts = z.array(z.object({ container: Port, host: Port })).max(10)
export const ExtraHosts = z.array(z.string().regex(/^[\w.-]+:[\da-f.:]+$|^[\w.-]+:host-gateway$/i)).max(20)
export const SmokePaths = z.array(z.string().regex(/^\/(?![/\\])[^\s\\]*$/)).max(10)
