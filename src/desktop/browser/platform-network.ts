import { fixAddress } from '../base/http.ts'

// How the application goes to the network: directly.

const PROXIES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'GLOBAL_AGENT_HTTP_PROXY', 'GLOBAL_AGENT_HTTPS_PROXY']

interface Network {
  /** The account server, and where its host is found, whatever a name server says. */
  server?: string
  serverAddress?: string
}

/** No proxy for this process and its children; the browser is told by a flag. */
export function goDirectly({ server, serverAddress }: Network): void {
  for (const name of PROXIES) {
    delete process.env[name]
    delete process.env[name.toLowerCase()]
  }
  if (server && serverAddress) fixAddress(new URL(server).hostname, serverAddress)
}
