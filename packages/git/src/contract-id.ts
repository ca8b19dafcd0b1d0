/**
 * Holds one contract id as a plain string, importing nothing.
 */
export const gitContractId = '00my4myqftcphmga2phi61u18';
