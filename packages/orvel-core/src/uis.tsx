/*
 * Shows a screen whose button runs the `new-id` tool and puts the returned id into a read-only
 * field. `uis` ties the component to the screen id that the route names, and `useTool` holds the
 * result and the error between renders.
 */
import { hostContract } from '@orvel-app/orvel-sdk';
import type { ShapeOf } from '@orvel-app/orvel-sdk/define';
import { type IOrvelUI, useTool } from '@orvel-app/orvel-sdk/ui';
import { z } from 'zod';
import { appScreenId, generalToolsContractId } from './consts';
import type { generalTools } from './package';

export const uis: IOrvelUI[] = [
  { orvelUIId: appScreenId, content: NewIdScreen, propsSchema: z.object({}) },
];

/**
 * The contract is imported as a type only, so its handlers stay out of this module; id and version
 * find it at run time.
 */
const { tools } = hostContract<ShapeOf<typeof generalTools>>(generalToolsContractId, 1);

function NewIdScreen() {
  const { run, result, error } = useTool(tools['new-id']);
  return (
    <div className="container py-4" style={{ maxWidth: '40rem' }}>
      <h1 className="h3">New Id</h1>
      <p className="text-body-secondary">
        Rows, packages, contracts and screens are known by ids like these.
      </p>
      <div className="input-group">
        <input
          className="form-control font-monospace"
          aria-label="Id"
          readOnly
          value={result?.id ?? ''}
          onFocus={(event) => event.target.select()}
        />
        <button type="button" className="btn btn-primary" onClick={() => void run()}>
          Make one
        </button>
      </div>
      {error && (
        <div className="alert alert-danger mt-3" role="alert">
          {error.message}
        </div>
      )}
    </div>
  );
}
