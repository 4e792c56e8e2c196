// The allowed forms of names and addresses in the records of deployments. Anybody in the team may have written such a
// record, and what stands there goes into commands for a host. So it must not be able to say anything else there.

import { z } from 'zod'

/** A host name or an IP address, or a name that this computer's settings for SSH give to a host. */
export const Place = z.string().regex(/^[A-Za-z\d:][\w.:-]{0,252}$/)
export const Port = z.int().min(1).max(65_535)
export const HostPorts = z.array(z.object({ container: Port, host: Port })).max(10)
/** Names that a container knows besides those of the network, with their addresses: "database:10.0.0.5", "api:host-gateway" */
export const ExtraHosts = z.array(z.string().regex(/^[\w.-]+:[\da-f.:]+$|^[\w.-]+:host-gateway$/i)).max(20)
/** Paths that have to answer before a version counts as up. One that began with "//" would lead to another host. */
export const SmokePaths = z.array(z.string().regex(/^\/(?![/\\])[^\s\\]*$/)).max(10)
