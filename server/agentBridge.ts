// The local server's main script: loading the server starts it.
import './agentBridgeServer.ts';
