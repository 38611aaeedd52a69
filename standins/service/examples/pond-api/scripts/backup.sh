#!/bin/sh
set -eu

gzip -c data/sightings.csv > "data/backups/$(date +%F).csv.gz"
