// What the official conformance suite runs for each scenario. It hands the scenario to the test, which has the client
// loaded already: the test's address comes first on the command line, the server's last.
const { MCP_CONFORMANCE_SCENARIO: scenario, MCP_CONFORMANCE_CONTEXT: context = '{}' } = process.env;
const body = JSON.stringify({ ...JSON.parse(context), scenario, endpoint: process.argv.at(-1) });
await fetch(String(process.argv[2]), { method: 'POST', body });

export {};
