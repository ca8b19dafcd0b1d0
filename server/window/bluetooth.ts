import type { BluetoothDevice, DesktopWindow } from '../desktop/types';

// Leaves time for more devices to be found.
const CHOICE_DELAY_MS = 2000;

/** Answers a page that asks for a Bluetooth device with the first one found. */
export function setupBluetoothHandlers(window: DesktopWindow): void {
  let newest: { devices: BluetoothDevice[]; choose(deviceId: string): void } | undefined;

  function chooseFirst(): void {
    const first = newest?.devices[0];
    if (!first) return;
    console.log(`[Bluetooth] Selecting ${describe(first)}`);
    newest?.choose(first.id);
    newest = undefined;
  }

  window.on('bluetoothDevices', (devices, choose) => {
    console.log(`[Bluetooth] Found ${devices.length} device(s)`);
    for (const [index, device] of devices.entries()) {
      console.log(`[Bluetooth] ${index}: ${describe(device)}`);
    }
    newest = { devices, choose };
    if (devices.length > 0) setTimeout(chooseFirst, CHOICE_DELAY_MS);
  });
  console.log('[Bluetooth] Handlers initialized');
}

function describe({ name, id }: BluetoothDevice): string {
  return `${name || 'Unknown'} (${id})`;
}
