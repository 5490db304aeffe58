import { ask, button, group, row } from "../elements.js";

const ownKeys = /^(WYF_CLOUD_|SIGNAL_HOST_)/; // the program's, which signs in and out with them

export const asks = { secrets: async () => (await wyf.invoke("vault_list")).filter((key) => !ownKeys.test(key)) };

async function forget(key) {
  const text = "Whatever needs it must get it again. Nobody can bring it back.";
  if (!(await ask(`Forget ${key}?`, text, "Forget", "Keep"))) return false;
  await wyf.invoke("vault_delete", { key });
}

// Only their names are ever seen here.
export const show = ({ secrets }) =>
  secrets.value?.length > 0 &&
  group(
    "Secrets that your agent keeps",
    secrets.value.map((key) => row(key, { text: "Set", actions: [button("Forget", () => forget(key))] })),
  );
