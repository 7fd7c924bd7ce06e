import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { nameModel } from "@/api/models";
import { Button, Field, TextInput } from "@/kit";
import { modelId } from "./rows";

/** Opens the window on a cloud that answers chats and lists no models. */
export function NameModel() {
  const [name, setName] = useState("");
  const opening = useMutation({ mutationFn: () => nameModel(modelId(name.trim())) });
  return (
    <form
      className="flex w-full items-end gap-2 text-left"
      onSubmit={(event) => {
        event.preventDefault();
        if (name.trim()) opening.mutate();
      }}
    >
      <Field label="Or name the model, as your cloud calls it" className="flex-1">
        <TextInput mono value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
      <Button type="submit" disabled={!name.trim()} busy={opening.isPending}>
        Use it
      </Button>
    </form>
  );
}
