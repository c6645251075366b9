// How the application goes to the network: directly.

const PROXIES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'GLOBAL_AGENT_HTTP_PROXY', 'GLOBAL_AGENT_HTTPS_PROXY']

/** No proxy for this process and its children; the browser is told by a flag. */
export function install(environment: NodeJS.ProcessEnv = process.env): void {
  for (const name of PROXIES) {
    delete environment[name]
    delete environment[name.toLowerCase()]
  }
}
