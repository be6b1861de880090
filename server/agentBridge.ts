// The local server's main script: loading the server starts it.
import '../local-backend/processes/light-http.ts';

await import('./agentBridgeServer.ts');
