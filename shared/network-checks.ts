/** The layers of a network, from this machine outward. */
export const NETWORK_CHECK_LAYERS = [
  'Local System',
  'Cloud Relay',
  'Local Network',
  'Protocol Support',
  'WebRTC / TURN',
  'Peer State',
  'Active Connections',
] as const;
export type NetworkCheckLayer = (typeof NETWORK_CHECK_LAYERS)[number];

/** One check of the network troubleshooter, as the window gets it. */
export interface NetworkCheckResult {
  id: string;
  label: string;
  layer: NetworkCheckLayer;
  status: 'pass' | 'warn' | 'fail' | 'skip';
  detail: string;
  suggestion?: string;
}
