// Where the page begins.
import "../theme.css";
import { focusManager, QueryClientProvider } from "@tanstack/react-query";
import { RouterProvider } from "@tanstack/react-router";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { userQuery } from "@/api/account";
import { cache } from "@/api/cache";
import { followTheme } from "@/lib/theme";
import { TaskSessions } from "@/tasks";
import { tameWindow } from "./gestures";
import { startMirror } from "./mirror";
import { router } from "./routes";

// No await at the top of this file: what is loaded later imports it, and Safari gets that order wrong.
async function start() {
  tameWindow();
  // The cache watches only the page's visibility, and a window stays visible behind others.
  window.addEventListener("focus", () => focusManager.onFocus());
  cache.prefetchQuery(userQuery);

  await startMirror();
  followTheme();
  TaskSessions.start();

  createRoot(document.getElementById("root") as HTMLElement).render(
    <StrictMode>
      <QueryClientProvider client={cache}>
        <RouterProvider router={router} />
      </QueryClientProvider>
    </StrictMode>,
  );
}

start();
